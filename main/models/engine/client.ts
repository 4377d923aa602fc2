import { randomUUID } from 'node:crypto';
import type { createAnthropic } from '@ai-sdk/anthropic';
import { isPlainObject, isText } from '#shared/values';
import { attempt } from '../../attempt';
import { fetchWithoutRedirect } from '../../fetch';
import { textWithin } from '../../text-within';
import { usualStatus } from './errors';
import { type EngineModel, isOpenAiHost } from './model';
import type { EngineTool } from './options';
import { withoutRefused, withThoughts } from './refusals';
import { collectThoughts, MAX_THOUGHT_CHARS } from './returned-thoughts';
import { tellThoughtsApart } from './tagged-thoughts';

/** The libraries' common interface to one model. */
type Client = ReturnType<ReturnType<typeof createAnthropic>>;
type Options = Parameters<Client['doStream']>[0];
export type Message = Options['prompt'][number];
type AssistantContent = Extract<Message, { role: 'assistant' }>['content'];
export type ToolResult = Extract<Extract<Message, { role: 'tool' }>['content'][number], { type: 'tool-result' }> & {
  output: { value: string };
};

/** Far more than any text has. Not every server keeps to the limit that it is given. */
const MAX_CHARS_PER_TOKEN = 32;
/** Models use a few tools at once. Thousands would keep the program busy for as long as they run. */
const MAX_CALLS = 500;
/** What vendors call the end of an answer that they have stopped because of what it says, or that has failed. */
const FILTERED = /filter|sensitive|refusal/;
const BROKEN_OFF = /error|abort|insufficient/;

export interface Question {
  systemPrompt: string;
  messages: readonly Message[];
  tools?: readonly EngineTool[];
  /** How long the answer may become. */
  maxOutputTokens: number;
  signal: AbortSignal;
  onText?(text: string): void;
  onThought?(text: string): void;
  /** All that the answer has told as text was thoughts, and is told once more as such. */
  onTakenBack?(text: string): void;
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
  const { systemPrompt, messages, tools, maxOutputTokens, signal, onText, onThought, onTakenBack } = question;
  const content: AssistantContent = [];
  const calls: ToolCall[] = [];
  /** The parts of the answer that are still being written, by the ids that the library gives them. */
  const open = new Map<string, { text: string; providerOptions?: Options['providerOptions'] }>();
  /** The text of the answer, and the thoughts that came in it. */
  let said = { text: '' };
  const thought = { type: 'reasoning' as const, text: '' };
  const text = tellThoughtsApart({
    onText(piece) {
      said.text += piece;
      onText?.(piece);
    },
    onThought(piece) {
      thought.text += piece;
      onThought?.(piece);
    },
    onTakenBack(piece) {
      said.text = '';
      onTakenBack?.(piece);
    },
  });
  let hasEnded = false;
  let isCut = false;
  let providerOptions: Options['providerOptions'];
  const charsLeft = { answer: maxOutputTokens * MAX_CHARS_PER_TOKEN, thoughts: MAX_THOUGHT_CHARS };
  const count = (written: string, kind: keyof typeof charsLeft = 'answer') => {
    charsLeft[kind] -= written.length;
    if (charsLeft[kind] < 0) throw new Error('回答过长，已停止');
  };
  const call = (id: string, name: string, args: unknown, providerOptions?: Options['providerOptions']) => {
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
            onThought?.(part.delta);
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
          hasEnded = raw === undefined ? unified !== 'other' : !BROKEN_OFF.test(raw);
          isCut = unified === 'length';
          if (part.providerMetadata?.openaiCompatible) providerOptions = part.providerMetadata;
        }
      }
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

interface SentCall {
  id?: string;
  function?: { name?: string; arguments?: unknown };
}

/**
 * The tool calls in an event that the library takes for an error, undefined when it is one. Some servers send a call
 * without a list, or its arguments as an object. Others tell in an event of its own what an answer has cost, or that
 * they are still there; these have no calls.
 */
function callsOfOwnForm(unread: unknown) {
  const { value, text } = Object(unread) as { value?: unknown; text?: string };
  const { error, type, object, usage, choices } = Object(value) as {
    error?: unknown;
    type?: string;
    object?: string;
    usage?: object;
    choices?: { delta?: { tool_calls?: SentCall | SentCall[] } }[] | null;
  };
  if (error) return undefined;
  // Some send nothing but the time.
  const isPing = value === null || type === 'ping' || (text !== undefined && /^[\d\s:.T-]*$/.test(text));
  const isPartOfAnswer = usage || object === 'chat.completion.chunk';
  if (isPing || choices === null || (!choices && isPartOfAnswer)) return [];
  const sent = [choices?.[0]?.delta?.tool_calls ?? []].flat();
  const calls = sent.map(({ id, function: called }) => {
    const args = called?.arguments;
    const read = isText(args) ? attempt<unknown>(() => JSON.parse(args)) : args;
    return { id: id ?? randomUUID(), name: called?.name ?? '', args: read };
  });
  return calls.length > 0 && calls.every(({ name, args }) => name && isPlainObject(args)) ? calls : undefined;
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
    // The second is what Node says when the connection breaks.
    .replace(/ended without a finish reason|^aborted$/, 'ended without finish_reason')
    .replace(/^Cannot connect to API: (.*)/s, '连不上服务，请检查网络和接口地址（$1）');
  return statusCode ? `HTTP ${statusCode}: ${message}` : message;
}

/** Some servers send what went wrong as a successful answer, which the libraries would take for an empty stream. */
const fetchStream: typeof fetch = async (address, init) => {
  const answer = await fetchWithoutRedirect(address, init);
  if (!answer.ok || !answer.body) {
    const reason = await textWithin(MAX_ERROR_BYTES, answer.body, '').catch(() => '');
    return new Response(reason || null, answer);
  }
  // Only the text tells: some servers call their events JSON, and older ones of llama.cpp have a field "error" for errors.
  const [start, events] = answer.body.tee();
  const reader = start.getReader();
  const { value = [] } = await reader.read();
  void reader.cancel();
  if (/^\s*(error:\s*)?[{[<]/.test(Buffer.from(value).toString('latin1'))) {
    throw new Error(await textWithin(MAX_ERROR_BYTES, events, TOO_LONG));
  }
  return new Response(events.pipeThrough(soundEvents()), answer);
};

/** A bound for servers that refuse whatever they are sent. */
const MAX_REFUSALS = 6;

/** Sends what a model refuses once more as it wants it, and all further requests of the turn so from the start. */
function fetchAccepted({ refusals }: EngineModel): typeof fetch {
  return async (address, init) => {
    let body = String(init?.body);
    const comply = (refusal: string) => {
      const accepted = withoutRefused(JSON.parse(body), refusal);
      if (accepted) body = JSON.stringify(accepted);
      return accepted !== undefined;
    };
    refusals.forEach(comply);
    for (;;) {
      const answer = await fetchStream(address, { ...init, body });
      if (![400, 422].includes(answer.status) || refusals.length === MAX_REFUSALS) return answer;
      const refusal = await answer.text();
      if (!comply(refusal)) return new Response(refusal, answer);
      refusals.push(refusal);
    }
  };
}

/** The libraries parse errors and events whole. Nothing else runs meanwhile, and some megabytes can take a minute. */
const MAX_ERROR_BYTES = 512 * 1024;
/** A whole chapter, sent at once as the argument of a tool, takes less. */
const MAX_EVENT_BYTES = 2 * 2 ** 20;
const TOO_LONG = '服务返回的内容过长，已停止接收';

/** Some servers say only that an answer has ended, and not why. The library would take it for cut off. */
const STOP = Buffer.from('data: {"choices":[{"delta":{},"finish_reason":"stop"}]}\n\n');

/** Ends a stream that has a longer event, and gives a whole answer a reason to have ended. */
function soundEvents(): TransformStream<Uint8Array, Uint8Array> {
  let length = 0;
  let last = '';
  let hasReason = false;
  return new TransformStream({
    transform(piece, out) {
      const text = last + Buffer.from(piece).toString('latin1');
      const end = Math.max(text.lastIndexOf('\n\n'), text.lastIndexOf('\n\r\n'));
      length = end < 0 ? length + piece.length : text.length - end;
      if (length > MAX_EVENT_BYTES) throw new Error(TOO_LONG);
      hasReason ||= /"(finish|stop)_reason"\s*:\s*"/.test(text);
      last = text.slice(-30);
      out.enqueue(piece);
    },
    flush(out) {
      if (!hasReason && last.trimEnd().endsWith('[DONE]')) out.enqueue(STOP);
    },
  });
}

/** The libraries take a while to load, so each is loaded with its first request. */
async function clientOf(model: EngineModel): Promise<Client> {
  const { baseUrl, apiKey, protocol } = model;
  if (protocol === 'anthropic') {
    const { createAnthropic } = await import('@ai-sdk/anthropic');
    return createAnthropic({ baseURL: `${baseUrl}/v1`, apiKey, fetch: fetchAccepted(model) })(model.id);
  }
  const { createOpenAICompatible } = await import('@ai-sdk/openai-compatible');
  return createOpenAICompatible({
    // Under this name the library keeps the signatures that Gemini wants back with its tool calls.
    name: 'google',
    baseURL: baseUrl,
    apiKey,
    fetch: fetchAccepted(model),
    metadataExtractor: { extractMetadata: async () => undefined, createStreamExtractor: collectThoughts },
    transformRequestBody: (body) => ({ ...withVendorFields(body, model), ...thinkingFields(model) }),
  })(model.id);
}

function withVendorFields(body: Record<string, unknown>, { baseUrl, thinkingFormat, reasoning }: EngineModel) {
  if (isOpenAiHost(baseUrl)) {
    // Its thinking models refuse the older name.
    const { max_tokens: max_completion_tokens, ...rest } = body;
    return { ...rest, max_completion_tokens };
  }
  return (thinkingFormat === 'deepseek' && reasoning && withThoughts(body)) || body;
}

function thinkingFields({ reasoning, thinkingFormat, thinkingLevel, effort }: EngineModel): object {
  if (!reasoning) return {};
  const on = thinkingLevel !== 'off';
  const thinking = { type: on ? 'enabled' : 'disabled' };
  if (thinkingFormat === 'deepseek') return { thinking, reasoning_effort: effort };
  if (thinkingFormat === 'zhipu') return { thinking };
  if (thinkingFormat === 'qwen') return { enable_thinking: on };
  if (thinkingFormat === 'openrouter') return { reasoning: { effort } };
  return thinkingFormat === 'effort' ? { reasoning_effort: effort } : {};
}

/** In tokens. The client adds them to the limit of the answer, as this protocol wants the budget to be smaller. */
const THINKING_BUDGETS = { low: 2048, medium: 8192, high: 16_384, xhigh: 16_384, max: 20_480 };

function anthropicThinking({ reasoning, thinkingFormat, thinkingLevel, effort }: EngineModel) {
  if (!reasoning) return {};
  if (thinkingLevel === 'off') return { thinking: { type: 'disabled' } };
  return thinkingFormat === 'adaptive'
    ? { thinking: { type: 'adaptive' }, effort: effort! }
    : { thinking: { type: 'enabled', budgetTokens: THINKING_BUDGETS[thinkingLevel] } };
}
