import type { createAnthropic } from '@ai-sdk/anthropic';
import { isPlainObject, isText } from '#shared/values';
import { readWrittenJson } from '../../written-json';
import { fetchPatiently } from './busy';
import { type EngineModel, isOpenAiHost } from './model';
import { THINKING_BUDGETS, withoutRefused, withThoughts } from './refusals';
import { collectThoughts } from './returned-thoughts';

/** The libraries' common interface to one model. */
type Client = ReturnType<ReturnType<typeof createAnthropic>>;
export type ClientOptions = Parameters<Client['doStream']>[0];
type Stream = Awaited<ReturnType<Client['doStream']>>['stream'];
export type AnswerPart = Stream extends ReadableStream<infer Part> ? Part : never;

/** The libraries take a while to load, so each is loaded with its first request. */
export async function clientOf(model: EngineModel): Promise<Client> {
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

export function anthropicThinking({ reasoning, thinkingFormat, thinkingLevel, effort }: EngineModel) {
  if (!reasoning) return {};
  if (thinkingLevel === 'off') return { thinking: { type: 'disabled' } };
  return thinkingFormat === 'adaptive'
    ? { thinking: { type: 'adaptive' }, effort: effort! }
    : // The library adds the budget to the limit of the answer.
      { thinking: { type: 'enabled', budgetTokens: THINKING_BUDGETS[thinkingLevel] } };
}

/** A bound for servers that refuse whatever they are sent. */
const MAX_REFUSALS = 6;

/** Sends what a model refuses once more as it wants it, and all further requests of the turn so from the start. */
function fetchAccepted(model: EngineModel): typeof fetch {
  const { refusals } = model;
  return async (address, init) => {
    let body = String(init?.body);
    const comply = (refusal: string) => {
      const accepted = withoutRefused(JSON.parse(body), refusal);
      if (accepted) body = JSON.stringify(accepted);
      return accepted !== undefined;
    };
    refusals.forEach(comply);
    for (;;) {
      const answer = await fetchPatiently(model, address, { ...init, body });
      // The last is how llama.cpp refuses.
      if (![400, 422, 500].includes(answer.status) || refusals.length === MAX_REFUSALS) return answer;
      const refusal = await answer.text();
      if (!comply(refusal)) return new Response(refusal, answer);
      refusals.push(refusal);
    }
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
export function callsOfOwnForm(unread: unknown) {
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
  const calls = sent.map(({ id = '', function: { name = '', arguments: args } = {} }) => ({
    id,
    name,
    args: isText(args) ? readWrittenJson(args) : args,
  }));
  return calls.length > 0 && calls.every(({ name, args }) => name && isPlainObject(args)) ? calls : undefined;
}
