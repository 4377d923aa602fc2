import { randomBytes, timingSafeEqual } from 'node:crypto';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { isPlainObject } from '#shared/values';
import { DONE_BEFORE, givenArguments } from '../../tool-arguments';
import { BOOK_MCP_TOOLS, executeBookMcpTool, type ToolExecutionContext } from '../tools';

const MAX_BODY_BYTES = 512 * 1024;

type Args = Record<string, unknown>;

/** Called when a tool starts. What it returns is called when the tool has ended, with the message if it failed. */
type OnToolCall = (name: string, args: Args) => (failure?: string) => void;

/** Lets whoever shows the token use the book's tools, until it is revoked. */
export interface McpGrant {
  token: string;
  /** Resolves when the holder of the token has been told which tools there are. */
  toolsTold: Promise<void>;
  revoke(): void;
}

/** What the holder of a token may use. Both are asked anew for each call. */
interface McpAccess {
  getContext(): ToolExecutionContext;
  getSignal(): AbortSignal | undefined;
}

interface IssuedGrant extends McpAccess {
  token: string;
  revoked: boolean;
  /** The call that made the last change, with its turn. */
  lastChange?: string;
  onToolsTold(): void;
}

/**
 * The server through which agents reach the book's tools. It listens only on this computer, and answers only those who
 * show the token of a grant. It speaks the Model Context Protocol over HTTP: each request is answered with one JSON
 * text, nothing is streamed.
 */
export class McpHttpServer {
  readonly #grants = new Map<string, IssuedGrant>();
  #server: Server | undefined;
  #started: Promise<string> | undefined;

  constructor(private readonly onToolCall: OnToolCall) {}

  issueGrant(access: McpAccess): McpGrant {
    const token = randomBytes(32).toString('hex');
    const grant: IssuedGrant = { ...access, token, revoked: false, onToolsTold: () => {} };
    this.#grants.set(token, grant);
    return {
      token,
      toolsTold: new Promise((resolve) => {
        grant.onToolsTold = resolve;
      }),
      revoke: () => {
        grant.revoked = true;
        this.#grants.delete(token);
      },
    };
  }

  revokeAllGrants(): void {
    for (const grant of this.#grants.values()) grant.revoked = true;
    this.#grants.clear();
  }

  /** Resolves to the server's address. Starts it only once; after a failure it can be tried again. */
  start(): Promise<string> {
    this.#started ??= this.#listen().catch((error) => {
      this.#server = undefined;
      this.#started = undefined;
      throw error;
    });
    return this.#started;
  }

  /** Also ends all grants. */
  async close(): Promise<void> {
    this.revokeAllGrants();
    const server = this.#server;
    this.#server = undefined;
    this.#started = undefined;
    if (!server) return;
    const closed = new Promise<void>((resolve) => server.close(() => resolve()));
    server.closeAllConnections();
    await closed;
  }

  async #listen(): Promise<string> {
    const server = createServer((request, response) => void this.#handle(request, response));
    this.#server = server;
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject).listen(0, '127.0.0.1', resolve);
    });
    const { port } = (server.address() as AddressInfo | null) ?? {};
    if (!port) throw new Error('MCP HTTP Server 启动失败，未能分配回环端口');
    return `http://127.0.0.1:${port}`;
  }

  async #handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const answer = (status: number, body?: object) => {
      response.writeHead(status, { 'Content-Type': 'application/json; charset=utf-8' });
      // What the client still sends is read and dropped, so that it gets this answer and not a broken connection.
      response.end(body && JSON.stringify(body));
    };
    const grant = this.#grantOf(request.headers.authorization);
    if (!grant) return answer(401, { error: 'Unauthorized' });
    if (!isFromHere(request)) return answer(403, { error: 'Forbidden' });
    if (request.method !== 'POST') return answer(405, { error: 'Method Not Allowed' });

    let id: unknown = null;
    const reply = (status: number, outcome: object) => answer(status, { jsonrpc: '2.0', id, ...outcome });
    try {
      const body = await readRequestBody(request);
      if (grant.revoked) return answer(401, { error: 'Token Revoked' });
      const call: unknown = JSON.parse(body);
      const { id: callId = null, method, params } = isPlainObject(call) ? call : {};
      id = callId;
      // Nobody waits for an answer to a notification.
      if (id === null || method === 'notifications/initialized') return answer(202);
      const name = typeof method === 'string' ? method : '';
      if (name === 'tools/call') return reply(200, { result: await this.#callTool(grant, params) });
      const result = RESULTS.get(name);
      if (name === 'tools/list') response.once('finish', grant.onToolsTold);
      if (result) return reply(200, { result });
      reply(200, { error: { code: -32601, message: `Unsupported MCP method: ${name}` } });
    } catch (error) {
      reply(400, { error: { code: -32603, message: (error as Error).message } });
    }
  }

  /** A tool that fails is an answer too: the agent reads the code and the message, and goes on. */
  async #callTool(grant: IssuedGrant, params: unknown) {
    const call = isPlainObject(params) ? params : {};
    const name = typeof call.name === 'string' ? call.name : '';
    const tool = BOOK_MCP_TOOLS.find((tool) => tool.name === name);
    const args = givenArguments(call.arguments, tool?.inputSchema);
    const context = grant.getContext();
    const change = tool?.readOnlyHint ? undefined : JSON.stringify([context.begunAt, name, args]);
    // Some models do the same again and again, and would make a card each time.
    if (change && change === grant.lastChange) return { content: [{ type: 'text', text: DONE_BEFORE }] };
    // Already now, because some agents make several calls at once.
    grant.lastChange = change ?? grant.lastChange;
    const ended = this.onToolCall(name, args);
    try {
      if (grant.revoked) throw new Error('当前回合 MCP 凭据已失效');
      const result = await executeBookMcpTool(context, name, args, grant.getSignal());
      ended();
      return { content: [{ type: 'text', text: JSON.stringify(result) + (change ? warningOf(args, tool!) : '') }] };
    } catch (error) {
      if (change) grant.lastChange = undefined;
      const { code, message } = error as { code?: unknown; message: string };
      ended(message);
      return {
        isError: true,
        content: [{ type: 'text', text: typeof code === 'string' ? `[${code}] ${message}` : message }],
      };
    }
  }

  #grantOf(authorization = ''): IssuedGrant | undefined {
    const shown = Buffer.from(authorization);
    return [...this.#grants.values()].find(({ token }) => {
      const expected = Buffer.from(`Bearer ${token}`);
      return shown.length === expected.length && timingSafeEqual(shown, expected);
    });
  }
}

/** Tells what a tool did not write. It is no reason to refuse the call: Gemini adds a switch of its own to many. */
function warningOf(args: Args, { inputSchema }: (typeof BOOK_MCP_TOOLS)[number]): string {
  const isLost = ([name, value]: [string, unknown]) =>
    !Object.hasOwn(inputSchema.properties, name) && typeof value !== 'boolean';
  const lost = Object.entries(args).filter(isLost);
  return lost.length > 0 ? `\n此工具没有这些参数，其内容没有写入：${lost.map(([name]) => name).join('、')}` : '';
}

/** The methods that always have the same result. */
const RESULTS = new Map<string, object>([
  [
    'initialize',
    {
      protocolVersion: '2024-11-05',
      capabilities: { tools: {} },
      serverInfo: { name: 'quilvane', version: '1.0.0' },
    },
  ],
  ['ping', {}],
  [
    'tools/list',
    {
      tools: BOOK_MCP_TOOLS.map((tool) => ({
        ...tool,
        // Agents look for the hint here. Without it they take each tool for one that changes something.
        annotations: { readOnlyHint: tool.readOnlyHint },
        // Otherwise Claude Code puts a long chapter into a file, and its model gets only the beginning.
        _meta: { 'anthropic/maxResultSizeChars': 500_000 },
      })),
    },
  ],
]);

/** Any web page can send requests to this computer, but a browser then names the page, or the name it has called. */
function isFromHere({ headers: { host = '', origin }, socket }: IncomingMessage): boolean {
  const here = [`127.0.0.1:${socket.localPort}`, `localhost:${socket.localPort}`];
  return here.includes(host) && (origin === undefined || here.some((each) => origin === `http://${each}`));
}

/** Fails as soon as the body is too long. */
function readRequestBody(request: IncomingMessage): Promise<string> {
  const pieces: Buffer[] = [];
  let length = 0;
  return new Promise((resolve, reject) => {
    request.on('error', reject);
    request.on('end', () => resolve(Buffer.concat(pieces).toString('utf8')));
    request.on('data', (piece: Buffer) => {
      length += piece.length;
      if (length <= MAX_BODY_BYTES) pieces.push(piece);
      else reject(new Error('MCP 请求体超过大小限制'));
    });
  });
}
