import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';

/** What a model says to one request. Lists are sent piece by piece. */
export interface StubReply {
  thinking?: string | string[];
  /** Thoughts in the form that OpenRouter has for them beside the usual one. */
  details?: object[];
  text?: string | string[];
  toolCalls?: { name: string; args?: unknown; id?: string }[];
  /** The model ended because its answer became too long. */
  tooLong?: boolean;
  /** Why the answer ended, in the server's own word. */
  end?: string;
  /** An event behind everything else, in a form of the server's own. */
  event?: object;
  /** Milliseconds before each piece. */
  delay?: number;
  /** Everything but the end has been sent when this is awaited. A client that aborts ends the wait. */
  hold?: Promise<unknown>;
  /** The connection ends before the answer does; "broken" as it does without a network. */
  cut?: boolean | 'broken';
  /** What the server calls the stream, when that is wrong. */
  contentType?: string;
}

/** An answer that is no model's: an error, a redirect, or any other JSON. */
export interface StubResponse {
  status?: number;
  headers?: Record<string, string>;
  json?: unknown;
}

export interface StubRequest {
  method: string;
  path: string;
  headers: IncomingMessage['headers'];
  /** The parsed JSON. */
  // biome-ignore lint/suspicious/noExplicitAny: tests look into whatever the client sent.
  body: any;
  /** The `performance.now()` at which the whole request had arrived. */
  at: number;
  /** Becomes true when the client goes away before the answer has ended. */
  aborted: boolean;
}

type Answer = StubReply | StubResponse;

/**
 * A model on the loopback interface for tests, also for those that start the built program. It speaks the protocols
 * "openai" (`/v1/chat/completions`) and "anthropic" (`/v1/messages`), as a stream or as one JSON, and lists its
 * models at `/v1/models`.
 */
export class StubModelServer {
  /** Every request, in the order of arrival. */
  readonly requests: StubRequest[] = [];
  /** The next answers to requests for text, in this order. */
  readonly script: Answer[] = [];
  /** The answer when the script is empty. */
  fallback: (request: StubRequest) => Answer = () => ({ text: 'OK' });
  models = ['stub-large', 'stub-small'];
  readonly #server = createServer((request, response) => void this.#serve(request, response).catch(() => {}));

  /** Stop it with `close`. */
  static async start(...script: Answer[]): Promise<StubModelServer> {
    const stub = new StubModelServer();
    stub.script.push(...script);
    await new Promise<void>((resolve) => stub.#server.listen(0, '127.0.0.1', resolve));
    return stub;
  }

  /** For connections of both protocols. */
  get baseUrl(): string {
    return `${this.origin}/v1`;
  }

  /** What a writer gives to connect to it. */
  get connection() {
    return { name: '模型', protocol: 'openai', baseUrl: this.baseUrl, apiKey: 'k', defaultModel: 'm' } as const;
  }

  get origin(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  /** The requests for text, without those for the list of models. */
  get chats(): StubRequest[] {
    return this.requests.filter((request) => request.method === 'POST');
  }

  async close(): Promise<void> {
    this.#server.closeAllConnections();
    await new Promise((resolve) => this.#server.close(resolve));
  }

  async #serve(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const pieces: Buffer[] = [];
    for await (const piece of incoming) pieces.push(piece);
    const text = Buffer.concat(pieces).toString();
    const { method = '', url: path = '', headers } = incoming;
    const body = text && JSON.parse(text);
    const request: StubRequest = { method, path, headers, body, at: performance.now(), aborted: false };
    this.requests.push(request);
    const gone = new Promise<void>((resolve) =>
      response.on('close', () => {
        request.aborted = !response.writableFinished;
        resolve();
      }),
    );

    const answer: Answer = method === 'POST' ? (this.script.shift() ?? this.fallback(request)) : this.#list(path);
    if ('status' in answer || 'json' in answer || 'headers' in answer) {
      const { status = 200, json = {}, headers: extra } = answer;
      response.writeHead(status, { 'content-type': 'application/json', ...extra }).end(JSON.stringify(json));
      return;
    }
    const reply = answer as StubReply;
    const protocol = path.endsWith('/messages') ? anthropic : openai;
    if (!body.stream) {
      await Promise.race([reply.hold, gone]);
      response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(protocol.whole(reply)));
      return;
    }
    response.writeHead(200, { 'content-type': reply.contentType ?? 'text/event-stream' });
    const { content, end } = protocol.stream(reply);
    for (const event of content) {
      if (reply.delay) await Promise.race([sleep(reply.delay), gone]);
      response.write(event);
    }
    if (reply.event) response.write(`data: ${JSON.stringify(reply.event)}\n\n`);
    if (reply.hold) await Promise.race([reply.hold, gone]);
    if (reply.cut === 'broken') response.destroy();
    if (!reply.cut) response.write(end);
    response.end();
  }

  #list(path: string): StubResponse {
    if (path === '/v1/models') return { json: { object: 'list', data: this.models.map((id) => ({ id })) } };
    return { status: 404, json: { error: { message: 'Not found' } } };
  }
}

const piecesOf = (text: string | string[] = []) => [text].flat();

const openai = {
  stream(reply: StubReply) {
    const chunk = (delta: object, finish_reason: string | null = null) =>
      `data: ${JSON.stringify({ id: 'stub', object: 'chat.completion.chunk', model: 'stub', choices: [{ index: 0, delta, finish_reason }] })}\n\n`;
    const toolCalls = toolCallsOf(reply);
    return {
      content: [
        ...piecesOf(reply.thinking).map((reasoning_content) => chunk({ role: 'assistant', reasoning_content })),
        ...(reply.details ?? []).map((detail) => chunk({ role: 'assistant', reasoning_details: [detail] })),
        ...piecesOf(reply.text).map((content) => chunk({ role: 'assistant', content })),
        ...toolCalls.map((call, index) => chunk({ role: 'assistant', tool_calls: [{ index, ...call }] })),
      ],
      end: `${chunk({}, finishOf(reply))}data: [DONE]\n\n`,
    };
  },

  whole(reply: StubReply) {
    const message = {
      role: 'assistant',
      content: piecesOf(reply.text).join(''),
      reasoning_content: piecesOf(reply.thinking).join('') || undefined,
      tool_calls: reply.toolCalls && toolCallsOf(reply),
    };
    return { id: 'stub', object: 'chat.completion', choices: [{ index: 0, message, finish_reason: finishOf(reply) }] };
  },
};

const toolCallsOf = ({ toolCalls = [] }: StubReply) =>
  toolCalls.map(({ name, args = {}, id = newId() }) => ({
    id,
    type: 'function',
    function: { name, arguments: typeof args === 'string' ? args : JSON.stringify(args) },
  }));

const finishOf = ({ toolCalls, tooLong, end }: StubReply) =>
  end ?? (tooLong ? 'length' : toolCalls ? 'tool_calls' : 'stop');

const anthropic = {
  stream(reply: StubReply) {
    const event = (type: string, fields: object = {}) =>
      `event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`;
    const block = (index: number, content_block: object, deltas: object[]) => [
      event('content_block_start', { index, content_block }),
      ...deltas.map((delta) => event('content_block_delta', { index, delta })),
      event('content_block_stop', { index }),
    ];
    const thinking = piecesOf(reply.thinking).map((text) => ({ type: 'thinking_delta', thinking: text }));
    const text = piecesOf(reply.text).map((text) => ({ type: 'text_delta', text }));
    const blocks: [object, object[]][] = [];
    if (thinking.length > 0) {
      const signature = { type: 'signature_delta', signature: 'stub' };
      blocks.push([{ type: 'thinking', thinking: '', signature: '' }, [...thinking, signature]]);
    }
    if (text.length > 0) blocks.push([{ type: 'text', text: '' }, text]);
    for (const { name, args = {}, id = newId() } of reply.toolCalls ?? []) {
      const partial_json = typeof args === 'string' ? args : JSON.stringify(args);
      blocks.push([{ type: 'tool_use', id, name, input: {} }, [{ type: 'input_json_delta', partial_json }]]);
    }
    const message = { ...envelope, content: [], stop_reason: null };
    return {
      content: [
        event('message_start', { message }),
        ...blocks.flatMap(([start, deltas], index) => block(index, start, deltas)),
      ],
      end:
        event('message_delta', { delta: { stop_reason: stopOf(reply) }, usage: { output_tokens: 1 } }) +
        event('message_stop'),
    };
  },

  whole: (reply: StubReply) => ({
    ...envelope,
    content: [
      { type: 'text', text: piecesOf(reply.text).join('') },
      ...(reply.toolCalls ?? []).map(({ name, args: input = {}, id = newId() }) => ({
        type: 'tool_use',
        id,
        name,
        input,
      })),
    ],
    stop_reason: stopOf(reply),
  }),
};

const envelope = {
  id: 'stub',
  type: 'message',
  role: 'assistant',
  model: 'stub',
  stop_sequence: null,
  usage: { input_tokens: 1, output_tokens: 1 },
};

const stopOf = ({ toolCalls, tooLong, end }: StubReply) =>
  end ?? (tooLong ? 'max_tokens' : toolCalls ? 'tool_use' : 'end_turn');

let lastId = 0;
const newId = () => `call_${++lastId}`;
