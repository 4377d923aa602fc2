import { attempt } from '../../attempt';
import { usualStatus } from './errors';
import type { EngineModel } from './model';
import type { EngineTool } from './options';
import { MAX_THOUGHT_CHARS } from './returned-thoughts';
import { type AnswerListeners, tellThoughtsApart } from './tagged-thoughts';
import { anthropicThinking, type ClientOptions, callsOfOwnForm, clientOf } from './vendors';

export type Message = ClientOptions['prompt'][number];
type AssistantContent = Extract<Message, { role: 'assistant' }>['content'];
export type ToolResult = Extract<Extract<Message, { role: 'tool' }>['content'][number], { type: 'tool-result' }> & {
  output: { value: string };
};

/** Far more than any text has. Not every server keeps to the limit that it is given. */
const MAX_CHARS_PER_TOKEN = 32;
/** Models use a few tools at once. Thousands would keep the program busy for as long as they run. */
const MAX_CALLS = 500;
/** What vendors call the end of an answer that they have stopped because of what it says, or that has failed. */
const FILTERED = /filter|sensitive|refusal|safety|prohibited|recitation|blocklist/i;
const BROKEN_OFF = /error|abort|insufficient|malformed|^null$/i;

export interface Question extends AnswerListeners {
  systemPrompt: string;
  messages: readonly Message[];
  tools?: readonly EngineTool[];
  /** How long the answer may become. */
  maxOutputTokens: number;
  signal: AbortSignal;
}

export interface ToolCall {
  id: string;
  name: string;
  /** Undefined when the model's JSON cannot be read. */
  args: unknown;
}

export interface Answer {
  /** To be put into the next question as it is, because some vendors want their own fields back. */
  message: Message;
  calls: ToolCall[];
  /** Whether it ended because it had reached the limit of the question. */
  isCut: boolean;
}

/**
 * Asks a model once. Rejects with the signal's reason when that aborts. The message of any other error names the
 * HTTP status, if there was one, and says "ended without finish_reason" for an answer that was cut off.
 */
export async function askModel(model: EngineModel, question: Question): Promise<Answer> {
  const { systemPrompt, messages, tools, maxOutputTokens, signal } = question;
  const content: AssistantContent = [];
  const calls: ToolCall[] = [];
  /** The parts of the answer that are still being written, by the ids that the library gives them. */
  const open = new Map<string, { text: string; providerOptions?: ClientOptions['providerOptions'] }>();
  /** The text of the answer, and the thoughts that came in it. */
  let said = { text: '' };
  const thought = { type: 'reasoning' as const, text: '' };
  const text = tellThoughtsApart({
    onText(piece) {
      said.text += piece;
      question.onText(piece);
    },
    onThought(piece) {
      thought.text += piece;
      question.onThought(piece);
    },
    onTakenBack(piece) {
      said.text = '';
      question.onTakenBack(piece);
    },
  });
  let hasEnded = false;
  let isCut = false;
  let providerOptions: ClientOptions['providerOptions'];
  const charsLeft = { answer: maxOutputTokens * MAX_CHARS_PER_TOKEN, thoughts: MAX_THOUGHT_CHARS };
  const count = (written: string, kind: keyof typeof charsLeft = 'answer') => {
    charsLeft[kind] -= written.length;
    if (charsLeft[kind] < 0) throw new Error('回答过长，已停止');
  };
  const call = (id: string, name: string, args: unknown, providerOptions?: ClientOptions['providerOptions']) => {
    calls.push({ id, name, args });
    if (calls.length > MAX_CALLS) throw new Error('回答过长，已停止');
    content.push({ type: 'tool-call', toolCallId: id, toolName: name, input: args ?? {}, providerOptions });
  };
  try {
    signal.throwIfAborted();
    const client = await clientOf(model);
    const { stream } = await client.doStream({
      prompt: [{ role: 'system', content: wellFormed(systemPrompt) }, ...messages],
      tools: tools?.map(({ name, description, inputSchema }) => ({ type: 'function', name, description, inputSchema })),
      maxOutputTokens,
      abortSignal: signal,
      providerOptions: model.protocol === 'anthropic' ? { anthropic: anthropicThinking(model) } : undefined,
    });
    for await (const part of stream) {
      signal.throwIfAborted();
      switch (part.type) {
        case 'text-start':
        case 'reasoning-start': {
          const written = { text: '', providerOptions: part.providerMetadata };
          open.set(part.id, written);
          if (part.type === 'text-start') said = written;
          content.push(Object.assign(written, { type: part.type === 'text-start' ? 'text' : 'reasoning' } as const));
          break;
        }
        case 'text-delta':
        case 'text-end':
        case 'reasoning-delta':
        case 'reasoning-end': {
          const written = open.get(part.id);
          if (!written) break;
          // The vendor's signature of a thought comes last.
          written.providerOptions = part.providerMetadata ?? written.providerOptions;
          if (!('delta' in part) || !part.delta) break;
          if (part.type === 'text-delta') {
            count(part.delta);
            text.add(part.delta);
          } else {
            written.text += part.delta;
            count(part.delta, 'thoughts');
            question.onThought(part.delta);
          }
          break;
        }
        case 'tool-input-delta':
          count(part.delta);
          break;
        case 'tool-call': {
          const { toolCallId, toolName, input, providerMetadata } = part;
          const args: unknown = attempt(() => JSON.parse(input || '{}'));
          call(toolCallId, toolName, args, providerMetadata);
          break;
        }
        case 'error': {
          const unread = callsOfOwnForm(part.error);
          if (!unread) throw part.error;
          for (const { id, name, args } of unread) call(id, name, args);
          break;
        }
        case 'finish': {
          const { unified, raw } = part.finishReason;
          if (raw && FILTERED.test(raw)) throw new Error('服务方的内容审查中断了回答');
          // Some servers give an empty reason until there is one.
          hasEnded = raw ? !BROKEN_OFF.test(raw) : unified !== 'other';
          // Some gateways pass on the words of the vendor behind them.
          isCut = unified === 'length' || raw?.toLowerCase() === 'max_tokens';
          if (part.providerMetadata?.openaiCompatible) providerOptions = part.providerMetadata;
        }
      }
      // Some servers never close the connection.
      if (part.type === 'finish') break;
    }
    signal.throwIfAborted();
    text.end();
    if (!hasEnded) throw new Error('The stream ended without finish_reason');
  } catch (error) {
    signal.throwIfAborted();
    // Some servers repeat the key in their messages.
    throw new Error(describe(error).replaceAll(model.apiKey, '***'));
  }
  return {
    message: {
      role: 'assistant',
      content: [...(thought.text ? [thought] : []), ...content.filter((part) => part.type !== 'text' || part.text)],
      providerOptions,
    },
    calls,
    isCut,
  };
}

/** Texts that were cut in the middle of a character would make vendors refuse the request. */
export const wellFormed = (text: string) => text.replace(/\p{Surrogate}/gu, '\uFFFD');

/**
 * The libraries' errors have these too. `data` is the vendor's error, when it has the form that they know, and `value` what
 * came in a stream in a form that they don't.
 */
interface RequestError extends Error {
  statusCode?: number;
  responseBody?: string;
  data?: unknown;
  value?: unknown;
}

function describe(error: unknown): string {
  if (!(error instanceof Error)) return typeof error === 'string' ? error : (JSON.stringify(error) ?? '');
  const { cause, statusCode, responseBody = '', data, value }: RequestError = error;
  if (value) return describe(value);
  // Without the cause it would only say that a successful answer failed.
  if (cause instanceof Error && statusCode === 200) return describe(cause);
  const status = statusCode && usualStatus(statusCode, responseBody);
  if (status !== statusCode) return `HTTP ${status}`;
  // For any other form, web pages apart, its own words say more than the name of the status.
  const hasOwnWords = !data && /^\s*[^\s<]/.test(responseBody);
  const message = (hasOwnWords ? responseBody : error.message)
    // The second is what Node says when the connection breaks, also before the first word.
    .replace(/ended without a finish reason|^(Cannot connect to API: )?aborted$/, 'ended without finish_reason')
    .replace(/^Cannot connect to API: (.*)/s, '连不上服务，请检查网络和接口地址（$1）');
  return statusCode ? `HTTP ${statusCode}: ${message}` : message;
}
