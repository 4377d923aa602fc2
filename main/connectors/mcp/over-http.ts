import type { KbConnectorTool } from '#shared/records/connectors';
import { cutText } from '#shared/text/cut';
import { isPlainObject } from '#shared/values';
import { attempt } from '../../attempt';
import { LineCutter } from '../../programs';
import {
  type Access,
  EXTERNAL_KB_MAX_RESPONSE_BYTES,
  type HttpAnswer,
  HttpStatusError,
  readBoundedResponseText,
  withHttpServer,
} from '../http-exchange';
import { redactKnownSecret } from '../outside-text';
import type { KbConnectorRecord } from '../records';
import {
  callTool,
  INITIALIZE_PARAMS,
  INITIALIZED,
  isAnswer,
  listAllowedTools,
  type McpMessage,
  type McpRequest,
  type ToolCall,
} from './session';

const MAX_FAILURE_CHARS = 180;
const MAX_ERROR_CHARS = 160;
const SESSION_HEADER = 'mcp-session-id';
const TOO_LONG = `外部 MCP 响应超过体积上限（${EXTERNAL_KB_MAX_RESPONSE_BYTES / 1024} KB）`;

export const listMcpHttpTools = (connector: KbConnectorRecord, access: Access = {}): Promise<KbConnectorTool[]> =>
  withMcpHttpSession(connector, access, (request) => listAllowedTools(request, access.authToken));

export const queryMcpHttpTool = (connector: KbConnectorRecord, call: ToolCall, access: Access = {}): Promise<string> =>
  withMcpHttpSession(connector, access, (request) =>
    callTool(request, {
      ...call,
      source: `mcp-http:${connector.name}`,
      service: '外部 MCP HTTP 服务',
      authToken: access.authToken,
    }),
  );

/** What fails when the answer to a request is an error without a message. */
const FAILURES: Record<string, string> = {
  initialize: 'MCP initialize 失败',
  'tools/list': 'MCP tools/list 失败',
  'tools/call': '外部 MCP 工具调用失败',
};

/** Opens a session of its own for each operation. The server ends it when it is no longer used. */
function withMcpHttpSession<T>(
  connector: KbConnectorRecord,
  access: Access,
  body: (request: McpRequest) => Promise<T>,
): Promise<T> {
  const shown = (text: string) => redactKnownSecret(text, access.authToken);
  return withHttpServer(connector, { ...access, refusal: '外部 MCP HTTP 请求失败' }, async (send) => {
    const session: Record<string, string> = {};
    const post = async (message: object): Promise<HttpAnswer> => {
      const headers = { 'Content-Type': 'application/json', Accept: 'application/json, text/event-stream', ...session };
      try {
        return await send({ method: 'POST', headers, body: JSON.stringify(message) });
      } catch (error) {
        // Most servers that still have an address of the protocol's earlier form have one of today's beside it.
        const isEarlier = /\/sse\/?($|\?)/.test(connector.endpointUrl ?? '');
        if (error instanceof HttpStatusError && isEarlier && [400, 404, 405].includes(error.status)) {
          throw new Error(`${error.message}：这是旧式的 SSE 地址，请改用服务提供的 /mcp 地址`);
        }
        if (error instanceof HttpStatusError) throw error;
        throw new Error(`外部 MCP HTTP 请求异常：${cutText(shown((error as Error).message), MAX_FAILURE_CHARS)}`);
      }
    };
    let id = 0;
    const request: McpRequest = async (method, params) => {
      id++;
      const answer = await post({ jsonrpc: '2.0', id, method, params });
      const sessionId = answer.headers[SESSION_HEADER];
      if (id === 1 && typeof sessionId === 'string') session[SESSION_HEADER] = sessionId;
      const response = await readJsonOrSseRpcResponse(answer, id);
      if (response?.error) {
        const { message } = response.error as McpMessage;
        throw new Error(typeof message === 'string' ? cutText(shown(message), MAX_ERROR_CHARS) : FAILURES[method]);
      }
      return response?.result;
    };
    await request('initialize', INITIALIZE_PARAMS);
    // Not every server expects this notice.
    await post(INITIALIZED).then(
      (answer) => answer.discard(),
      () => {},
    );
    return body(request);
  });
}

/** The answer to a request, which may come alone or as one event of a stream; undefined when there is none. */
async function readJsonOrSseRpcResponse(answer: HttpAnswer, expectedId: number): Promise<McpMessage | undefined> {
  const { status, headers, body, discard } = answer;
  if (status === 202 || status === 204) return void discard();
  if (headers['content-type']?.includes('text/event-stream')) return readEvents(body, expectedId);
  const text = await readBoundedResponseText(body);
  return text.trim() ? parseJsonOrSsePayload(text, expectedId) : undefined;
}

/** Reads no further than to the answer, because the server may keep the stream open. */
async function readEvents(body: AsyncIterable<Uint8Array>, expectedId: number): Promise<McpMessage | undefined> {
  const decoder = new TextDecoder();
  const lines = new LineCutter();
  let latest: McpMessage | undefined;
  let room = EXTERNAL_KB_MAX_RESPONSE_BYTES;
  for await (const piece of body) {
    room -= piece.length;
    if (room < 0) throw new Error(TOO_LONG);
    for (const line of lines.add(decoder.decode(piece, { stream: true }))) {
      latest = responseIn(line) ?? latest;
      if (latest && isMatchingRpcResponse(latest, expectedId)) return latest;
    }
  }
  return latest;
}

/** Some servers send an event without saying that it is one. */
function parseJsonOrSsePayload(text: string, expectedId: number): McpMessage | undefined {
  if (text.trimStart().startsWith('data:')) {
    const events = text.split('\n').flatMap<McpMessage>((line) => responseIn(line.trim()) ?? []);
    const response = events.find((event) => isMatchingRpcResponse(event, expectedId)) ?? events.at(-1);
    if (response) return response;
  }
  // The parser's own message would quote the text, and with it perhaps half a token.
  const message: unknown = attempt(() => JSON.parse(text));
  if (!isPlainObject(message)) {
    const isCut = Buffer.byteLength(text) >= EXTERNAL_KB_MAX_RESPONSE_BYTES;
    throw new Error(isCut ? TOO_LONG : '外部 MCP 响应格式不是有效的 JSON 对象');
  }
  return isAnswer(message) ? message : undefined;
}

function responseIn(line: string): McpMessage | undefined {
  // Without the flag, U+2028 would end the line, which notes and office programs put into their texts.
  const data = /^data:\s*(.+)$/s.exec(line)?.[1];
  const message: unknown = data && attempt(() => JSON.parse(data));
  return isAnswer(message) ? message : undefined;
}

const isMatchingRpcResponse = (message: McpMessage, expectedId: number) =>
  message.id === expectedId && ('result' in message || 'error' in message);
