import { attempt } from '../../attempt';
import { withoutKey } from '../keys';
import { type Answer, collectAnswer, type Message } from './answer';
import { usualStatus } from './errors';
import type { EngineModel } from './model';
import type { EngineTool } from './options';
import type { AnswerListeners } from './tagged-thoughts';
import { anthropicThinking, clientOf } from './vendors';

export interface Question extends AnswerListeners {
  systemPrompt: string;
  messages: readonly Message[];
  tools?: readonly EngineTool[];
  /** How long the answer may become. */
  maxOutputTokens: number;
  signal: AbortSignal;
}

/** Each step of a task sends all before it again. Claude charges a tenth for what it was told to keep. */
const KEPT = { providerOptions: { anthropic: { cacheControl: { type: 'ephemeral' } } } };

/**
 * Asks a model once. Rejects with the signal's reason when that aborts. The message of any other error names the
 * HTTP status, if there was one, and says "ended without finish_reason" for an answer that was cut off.
 */
export async function askModel(model: EngineModel, question: Question): Promise<Answer> {
  const { systemPrompt, messages, tools, maxOutputTokens, signal } = question;
  const answer = collectAnswer(question, maxOutputTokens, tools);
  try {
    signal.throwIfAborted();
    const client = await clientOf(model);
    const prompt: Message[] = [{ role: 'system', content: wellFormed(systemPrompt) }, ...messages];
    // Without tools there is no next step.
    if (tools) for (const at of [0, messages.length]) prompt[at] = { ...prompt[at]!, ...KEPT };
    const { stream } = await client.doStream({
      prompt,
      tools: tools?.map(({ name, description, inputSchema }) => ({ type: 'function', name, description, inputSchema })),
      maxOutputTokens,
      abortSignal: signal,
      providerOptions: model.protocol === 'anthropic' ? { anthropic: anthropicThinking(model) } : undefined,
    });
    for await (const part of stream) {
      signal.throwIfAborted();
      answer.add(part);
      // Some servers never close the connection.
      if (part.type === 'finish') break;
    }
    signal.throwIfAborted();
    return answer.end();
  } catch (error) {
    signal.throwIfAborted();
    throw new Error(withoutKey(describe(error), model.apiKey));
  }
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
  if (!(error instanceof Error))
    return wordsOfVendor(typeof error === 'string' ? error : (JSON.stringify(error) ?? ''));
  const { cause, statusCode, responseBody = '', data, value }: RequestError = error;
  if (value) return describe(value);
  // Without the cause it would only say that a successful answer failed.
  if (cause instanceof Error && statusCode === 200) return describe(cause);
  const status = statusCode && usualStatus(statusCode, responseBody);
  if (status !== statusCode) return `HTTP ${status}`;
  // For any other form, web pages apart, its own words say more than the name of the status.
  const hasOwnWords = !data && /^\s*[^\s<]/.test(responseBody);
  const said = hasOwnWords ? responseBody : error.message;
  const message = wordsOfVendor(responseBody || said, said)
    // The second is what Node says when the connection breaks, also before the first word.
    .replace(/ended without a finish reason|^(Cannot connect to API: )?aborted$/, 'ended without finish_reason')
    .replace(/^Cannot connect to API: (.*)/s, '连不上服务，请检查网络和接口地址（$1）');
  return statusCode ? `HTTP ${statusCode}: ${message}` : message;
}

/** OpenRouter itself says only that one of its vendors has refused, and adds what that one said. */
const wordsOfVendor = (refusal: string, otherwise = refusal): string =>
  attempt(() => JSON.parse(/"raw"\s*:\s*("(?:[^"\\]|\\.)+")/s.exec(refusal)![1]!)) ?? otherwise;
