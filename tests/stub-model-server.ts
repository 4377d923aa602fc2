import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { protocolOf, type StubReply } from './model-protocols';

/** An answer that is no model's: an error, a redirect, or any other JSON. */
interface StubResponse {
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
 * A model on the loopback interface for tests, also for those that start the built program. It speaks every protocol in
 * `model-protocols.ts`, as a stream or as one JSON, and lists its models at `/v1/models`.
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

  /** For a writer's connections, of either protocol. */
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
    const protocol = protocolOf(path);
    if (!body.stream && !path.includes(':stream')) {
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
    if (reply.event !== undefined) response.write(`data: ${JSON.stringify(reply.event)}\n\n`);
    if (reply.hold) await Promise.race([reply.hold, gone]);
    if (reply.cut === 'broken') response.destroy();
    if (!reply.cut) response.write(end);
    if (!reply.staysOpen) response.end();
  }

  #list(path: string): StubResponse {
    if (path === '/v1/models') return { json: { object: 'list', data: this.models.map((id) => ({ id })) } };
    return { status: 404, json: { error: { message: 'Not found' } } };
  }
}
