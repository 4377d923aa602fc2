import { isPlainObject } from '#shared/values';
import { type Environment, RunningProgram } from '../../programs';
import { AnswerText } from '../answer-text';
import type { AcpConnection, AcpPermissionOutcome, AcpPermissionRequest } from '../driver';
import { AcpClientError } from './error';
import { AcpJsonRpcTransport, type Message, type RequestOptions } from './transport';

export interface AcpClientOptions extends AcpHandlers {
  command: string;
  args: readonly string[];
  /** The folder in which the agent works. */
  cwd: string;
  /** All that the agent gets: nothing of the application's own environment is added. */
  env: Environment;
  requestTimeoutMs?: number;
}

export interface AcpHandlers {
  /** Gets everything that the agent reports while it answers a prompt. */
  onUpdate?(sessionId: string, update: Message): void;
  /** The agent begins anew with what it has said last. */
  onTakenBack?(text: string): void;
  /** Without this, or when it fails, the agent is told that its request is cancelled. */
  onPermissionRequest?(params: AcpPermissionRequest): AcpPermissionOutcome | Promise<AcpPermissionOutcome>;
}

export interface SessionOptions {
  cwd?: string;
  mcpServers?: readonly object[];
  signal?: AbortSignal;
}

/** Otherwise CodeBuddy sends its model each file of the computer that a chapter or note names behind an "@", unasked. */
const LEAVES_NAMED_FILES = { fileReferencesPathOnly: true };

/** Some tools need more than ten seconds to start, even on a fast computer. */
const START_TIMEOUT = 30_000;
const SETTING_TIMEOUT = 20_000;
const CLOSE_TIMEOUT = 1500;

/** Starts an agent tool and speaks the Agent Client Protocol with it. Every failure is an `AcpClientError`. */
export class AcpClient implements AcpConnection {
  usesServers = false;
  readonly #options: AcpClientOptions;
  #handlers: AcpHandlers;
  #transport: AcpJsonRpcTransport | null = null;
  #isClosed = false;
  /** What each session has answered to the prompt that it is working on, and said since it has used a tool. */
  readonly #answers = new Map<string, { text: AnswerText; thought: AnswerText; said: string }>();

  constructor(options: AcpClientOptions) {
    this.#options = options;
    this.#handlers = options;
  }

  get isRunning(): boolean {
    return this.#transport?.isOpen === true;
  }

  /** The end of the agent's error output. */
  get lastStderr(): string {
    return this.#transport?.lastStderr ?? '';
  }

  setHandlers(handlers: AcpHandlers): void {
    this.#handlers = { ...this.#handlers, ...handlers };
  }

  /** Starts the agent. */
  async initialize(signal?: AbortSignal): Promise<Message> {
    if (this.#isClosed) throw new AcpClientError('ACP_CLOSED', 'ACP 客户端已关闭');
    if (!this.isRunning) this.#launch();
    const params = {
      protocolVersion: 1,
      clientInfo: { name: 'quilvane', version: '0.1.0' },
      clientCapabilities: { _meta: { 'codebuddy.ai': LEAVES_NAMED_FILES } },
    };
    const result = record(await this.#request('initialize', params, START_TIMEOUT, { signal }));
    this.usesServers = record(record(result.agentCapabilities).mcpCapabilities).http === true;
    return result;
  }

  async newSession({ cwd = this.#options.cwd, mcpServers = [], signal }: SessionOptions = {}) {
    const raw = record(await this.#request('session/new', { cwd, mcpServers }, this.#requestLimit, { signal }));
    const { sessionId } = raw;
    if (typeof sessionId !== 'string' || !sessionId) {
      throw new AcpClientError('ACP_INVALID_SESSION', 'ACP session/new 未返回有效的 sessionId');
    }
    return { sessionId, raw };
  }

  async setMode(sessionId: string, modeId: string, signal?: AbortSignal): Promise<void> {
    await this.#request('session/set_mode', { sessionId, modeId }, SETTING_TIMEOUT, { signal });
  }

  async setModel(sessionId: string, modelId: string, signal?: AbortSignal): Promise<void> {
    await this.#request('session/set_model', { sessionId, modelId }, SETTING_TIMEOUT, { signal });
  }

  async setConfigOption(sessionId: string, configId: string, value: string, signal?: AbortSignal): Promise<Message> {
    const params = { sessionId, configId, value };
    return record(await this.#request('session/set_config_option', params, SETTING_TIMEOUT, { signal }));
  }

  /** A session can work on one prompt at a time. */
  async prompt(
    sessionId: string,
    text: string,
    { timeoutMs = this.#requestLimit, signal }: { timeoutMs?: number; signal?: AbortSignal } = {},
  ): Promise<{ text: string; thought: string }> {
    const answer = { text: new AnswerText(), thought: new AnswerText(), said: '' };
    this.#answers.set(sessionId, answer);
    try {
      const params = { sessionId, prompt: [{ type: 'text', text }] };
      const onCancel = () => this.cancel(sessionId);
      await this.#request('session/prompt', params, timeoutMs, { signal, onCancel });
      return { text: answer.text.text, thought: answer.thought.text };
    } finally {
      if (this.#answers.get(sessionId) === answer) this.#answers.delete(sessionId);
    }
  }

  cancel(sessionId: string): void {
    this.#transport?.write({ method: 'session/cancel', params: { sessionId } });
  }

  async close(): Promise<void> {
    if (this.#isClosed) return;
    this.#isClosed = true;
    const transport = this.#transport;
    transport?.end(new AcpClientError('ACP_CLOSED', 'ACP 会话已关闭'));
    await transport?.program.close(CLOSE_TIMEOUT);
  }

  get #requestLimit(): number {
    return this.#options.requestTimeoutMs ?? 120_000;
  }

  #launch(): void {
    const { command, args, cwd, env } = this.#options;
    const program = new RunningProgram(command, args, { cwd, env });
    const transport = new AcpJsonRpcTransport(program, (message) => this.#dispatchMessage(message, transport));
    this.#transport = transport;
  }

  async #request(
    method: string,
    params: Message,
    timeoutMs: number,
    options: Omit<RequestOptions, 'timeoutMs'>,
  ): Promise<unknown> {
    if (!this.#transport?.isOpen) throw new AcpClientError('ACP_NOT_RUNNING', 'ACP 进程未运行');
    return this.#transport.request(method, params, { timeoutMs, ...options });
  }

  #dispatchMessage({ method, id, params }: Message, transport: AcpJsonRpcTransport): void {
    const isRequest = id !== undefined && id !== null;
    if (method === 'session/update') {
      this.#update(record(params));
    } else if (method === 'session/request_permission' && isRequest) {
      this.#decide(record(params)).then((outcome) => transport.write({ id, result: { outcome } }));
    } else if (isRequest) {
      transport.write({ id, error: { code: -32601, message: `Unsupported client method: ${method}` } });
    }
  }

  async #decide(request: AcpPermissionRequest): Promise<AcpPermissionOutcome> {
    try {
      return (await this.#handlers.onPermissionRequest?.(request)) ?? { outcome: 'cancelled' };
    } catch {
      return { outcome: 'cancelled' };
    }
  }

  #update({ sessionId, update }: Message): void {
    const id = typeof sessionId === 'string' ? sessionId : '';
    const answer = this.#answers.get(id);
    if (!answer) return;
    const news = record(update);
    const meta = record(news._meta);
    // CodeBuddy tells like an answer how it sums up a long conversation for itself, and what its helpers report to it.
    const isOfHelper = meta['codebuddy.ai/parentToolCallId'] && String(news.sessionUpdate).endsWith('_chunk');
    if (meta['codebuddy.ai/isCompactInternal'] || isOfHelper) return;
    // Gemini asks its model again when an answer breaks off.
    if (meta.reset === true && answer.said) {
      answer.text.takeBack(answer.said);
      this.#handlers.onTakenBack?.(answer.said);
      answer.said = '';
    }
    if (news.sessionUpdate === 'tool_call') answer.said = '';
    if (news.sessionUpdate === 'agent_message_chunk') {
      answer.text.add(textOf(news));
      answer.said += textOf(news);
    }
    if (news.sessionUpdate === 'agent_thought_chunk') answer.thought.add(textOf(news));
    this.#handlers.onUpdate?.(id, news);
  }
}

const record = (value: unknown): Message => (isPlainObject(value) ? value : {});

/** The text of an update that brings a piece of the answer or of a thought. */
export function textOf({ content }: Message): string {
  const { text } = record(content);
  return typeof text === 'string' ? text : '';
}
