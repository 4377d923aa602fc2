import type { ChildProcess } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { Notices } from '../notices';

/** What the browser tells unasked: of all its protocol offers, the part that the host listens to. */
interface BrowserEvents {
  'Target.attachedToTarget': {
    sessionId: string;
    targetInfo: { targetId: string; type: string; url: string; openerId?: string };
  };
  'Target.detachedFromTarget': { sessionId: string };
  'Inspector.targetCrashed': object;
  'Page.domContentEventFired': object;
  'Page.javascriptDialogOpening': { type: string };
  'Runtime.executionContextCreated': { context: { id: number; name: string; auxData: { frameId: string } } };
  'Runtime.executionContextDestroyed': { executionContextId: number };
  'Runtime.executionContextsCleared': object;
  'Runtime.bindingCalled': { name: string; payload: string; executionContextId: number };
  'Fetch.requestPaused': PausedRequest;
}

export interface PausedRequest {
  requestId: string;
  request: { url: string };
}

interface Message {
  id?: number;
  result?: unknown;
  error?: { message: string };
  method?: keyof BrowserEvents;
  params?: unknown;
  sessionId?: string;
}

type Post = (method: string, params: object, sessionId?: string) => Promise<unknown>;

/** One conversation with the browser: with the browser itself, or with one of its pages. */
export class Session {
  /** Resolves at its end and tells whether the whole browser has ended. */
  readonly ended: Promise<{ withBrowser: boolean }>;
  end: (how: { withBrowser: boolean }) => void = () => {};
  readonly #notices = new Notices<BrowserEvents>();

  constructor(
    private readonly post: Post,
    private readonly id?: string,
  ) {
    this.ended = new Promise((resolve) => {
      this.end = resolve;
    });
  }

  /** Rejects when the browser refuses, or goes away before it answers. */
  send<T = unknown>(method: string, params: object = {}): Promise<T> {
    return this.post(method, params, this.id) as Promise<T>;
  }

  on: Notices<BrowserEvents>['on'] = (event, listener) => this.#notices.on(event, listener);

  deliver(event: keyof BrowserEvents, params: unknown): void {
    this.#notices.emit(event, params as never);
  }
}

/**
 * Speaks with a browser that was started with its debugging pipe: JSON messages, each ended by a
 * zero byte, on the child's descriptors 3 (to the browser) and 4 (from it).
 */
export class Pipe {
  readonly browser: Session;
  readonly #output: Writable;
  readonly #sessions = new Map<string, Session>();
  readonly #waiting = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>();
  #isClosed = false;
  #lastId = 0;

  constructor(child: ChildProcess) {
    this.browser = new Session((...message) => this.#post(...message));
    this.#output = child.stdio[3] as Writable;
    const input = child.stdio[4] as Readable;
    // A broken pipe also closes, which is handled below.
    this.#output.on('error', () => {});
    input.on('error', () => {});
    // Each by itself: an error in one must not swallow the messages after it, which may be for other windows.
    splitAtZero(input, (text) => queueMicrotask(() => this.#receive(JSON.parse(text))));
    input.on('close', () => this.#close());
    child.on('error', () => this.#close());
  }

  session(id: string): Session {
    const session = this.#sessions.get(id) ?? new Session((...message) => this.#post(...message), id);
    this.#sessions.set(id, session);
    return session;
  }

  #close(): void {
    this.#isClosed = true;
    for (const { reject } of this.#waiting.values()) reject(new Error('the browser is gone'));
    this.#waiting.clear();
    for (const session of [...this.#sessions.values(), this.browser]) session.end({ withBrowser: true });
  }

  #post(method: string, params: object, sessionId?: string): Promise<unknown> {
    if (this.#isClosed) return Promise.reject(new Error('the browser is gone'));
    this.#lastId += 1;
    const id = this.#lastId;
    this.#output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    return new Promise((resolve, reject) => this.#waiting.set(id, { resolve, reject }));
  }

  #receive(message: Message): void {
    if (message.id !== undefined) {
      const reply = this.#waiting.get(message.id);
      this.#waiting.delete(message.id);
      if (message.error) reply?.reject(new Error(message.error.message));
      else reply?.resolve(message.result);
    } else if (message.method) {
      if (message.method === 'Target.detachedFromTarget') {
        const { sessionId } = message.params as BrowserEvents['Target.detachedFromTarget'];
        this.#sessions.get(sessionId)?.end({ withBrowser: false });
        this.#sessions.delete(sessionId);
      }
      const session = message.sessionId ? this.#sessions.get(message.sessionId) : this.browser;
      session?.deliver(message.method, message.params);
    }
  }
}

function splitAtZero(input: Readable, receive: (text: string) => void): void {
  let parts: Buffer[] = [];
  input.on('data', (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      parts.push(chunk.subarray(start, end));
      start = end + 1;
      const text = parts.length === 1 ? parts[0]!.toString() : Buffer.concat(parts).toString();
      parts = [];
      receive(text);
    }
    if (start < chunk.length) parts.push(chunk.subarray(start));
  });
}
