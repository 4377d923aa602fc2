import { isPlainObject, isText } from '#shared/values';
import { attempt } from '../../attempt';
import { followUp } from '../../follow-up';
import { CANCELLED, LineCutter, type RunningProgram } from '../../programs';
import { waitAwake } from '../../time-limit';
import { refusedOption } from '../one-shot';
import { AcpClientError } from './error';

export type Message = Record<string, unknown>;

export interface RequestOptions {
  timeoutMs: number;
  signal?: AbortSignal;
  /** Called when the time is over or the signal aborts, to tell the agent. */
  onCancel?(): void;
}

interface Pending {
  resolve(result: unknown): void;
  reject(error: unknown): void;
  /** Ends its wait and the listener on its signal. */
  release(): void;
}

const MAX_ACP_LINE_BUFFER_BYTES = 4 * 1024 * 1024;
const MAX_STDERR_CHARS = 4000;

/** Exchanges JSON-RPC messages with one agent process, each on a line of its own. */
export class AcpJsonRpcTransport {
  readonly program: RunningProgram;
  /** The end of what the agent wrote to its error output. */
  lastStderr = '';
  readonly #onMessage: (message: Message) => void;
  readonly #lines = new LineCutter();
  readonly #pending = new Map<number, Pending>();
  #lastId = 0;
  #ended = false;

  /** `onMessage` gets everything that is not the answer to a request. */
  constructor(program: RunningProgram, onMessage: (message: Message) => void) {
    this.program = program;
    this.#onMessage = onMessage;
    const { child } = program;
    child.stdout.on('data', (piece: string) => this.#read(piece));
    child.stderr.on('data', (piece: string) => {
      this.lastStderr = (this.lastStderr + piece).slice(-MAX_STDERR_CHARS);
    });
    child.once('error', (error) => this.#terminated(error.message));
    child.once('close', (code, signal) => {
      // The last answer may come without a line feed.
      this.#receive(this.#lines.end());
      this.#terminated(signal ? `signal=${signal}` : `code=${code ?? 'unknown'}`);
    });
  }

  get isOpen(): boolean {
    return !this.#ended;
  }

  /** Resolves with the agent's result, which may be undefined. */
  async request(method: string, params: Message, options: RequestOptions): Promise<unknown> {
    const { timeoutMs, signal, onCancel } = options;
    if (signal?.aborted) throw new AcpClientError('CANCELLED', CANCELLED);
    this.#lastId += 1;
    const id = this.#lastId;
    return new Promise((resolve, reject) => {
      const giveUp = (error: AcpClientError) => {
        this.#take(id);
        onCancel?.();
        reject(error);
      };
      const cancel = () => giveUp(new AcpClientError('CANCELLED', CANCELLED));
      const tooLate = () => giveUp(new AcpClientError('ACP_TIMEOUT', `ACP 请求 ${method} 超时（>${timeoutMs}ms）`));
      const patience = waitAwake(timeoutMs, tooLate);
      signal?.addEventListener('abort', cancel);
      const release = () => {
        patience.end();
        signal?.removeEventListener('abort', cancel);
      };
      this.#pending.set(id, { resolve, reject, release });
      this.write({ id, method, params });
    });
  }

  write(message: Message): void {
    if (this.isOpen) this.program.child.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
  }

  /** Fails all requests that wait for an answer. From now on nothing is read or written. */
  end(error: AcpClientError): void {
    this.#ended = true;
    this.#rejectAllPending(error);
  }

  #read(piece: string): void {
    if (!this.isOpen) return;
    if (this.#lines.pendingBytes + Buffer.byteLength(piece) > MAX_ACP_LINE_BUFFER_BYTES) {
      this.#lines.end();
      this.#rejectAllPending(new AcpClientError('ACP_FRAME_LIMIT', 'ACP stdout 帧超过 4MB 限制'));
      this.program.child.kill();
    } else {
      this.#receive(this.#lines.add(piece));
    }
  }

  #receive(lines: readonly string[]): void {
    for (const line of lines) {
      const message: unknown = attempt(() => JSON.parse(line));
      if (!this.isOpen || !isPlainObject(message)) continue;
      if (typeof message.method === 'string') followUp('Message of an agent', () => this.#onMessage(message));
      else this.#settle(message);
    }
  }

  #settle({ id, result, error }: Message): void {
    const request = typeof id === 'number' && this.#take(id);
    if (!request) return;
    if (error === undefined || error === null) request.resolve(result);
    else request.reject(rpcError(error));
  }

  #terminated(reason: string): void {
    if (!this.isOpen) return;
    const said = refusedOption(this.lastStderr) ?? this.lastStderr.trim().slice(-240);
    this.end(new AcpClientError('ACP_PROCESS_EXIT', `ACP 子进程退出（${reason}）${said && `: ${said}`}`));
  }

  #rejectAllPending(error: AcpClientError): void {
    for (const id of [...this.#pending.keys()]) this.#take(id)?.reject(error);
  }

  #take(id: number): Pending | undefined {
    const request = this.#pending.get(id);
    this.#pending.delete(id);
    request?.release();
    return request;
  }
}

function rpcError(error: unknown): AcpClientError {
  const { message, code, data } = isPlainObject(error) ? error : { message: error };
  const text = typeof message === 'string' ? message : JSON.stringify(error);
  return new AcpClientError('ACP_RPC_ERROR', reasonIn(text, data), typeof code === 'number' ? code : undefined);
}

/** Some agents pass on the JSON that a model service has sent. Others say "Internal error", and why only in the data. */
function reasonIn(message: string, data?: unknown): string {
  const sent: unknown = attempt(() => JSON.parse(message));
  if (isPlainObject(sent) && isPlainObject(sent.error) && typeof sent.error.message === 'string') {
    return sent.error.message;
  }
  const why = isPlainObject(data) ? (data.details ?? data.message) : data;
  return isText(why) ? `${message}: ${reasonIn(why)}` : message;
}
