type Body = Record<string, unknown>;

/** In tokens. Older models write no more; without any limit, some servers end an answer after a few lines. */
const SMALL_LIMIT = 4096;

/** In tokens. By Anthropic's protocol they are part of the answer's limit, to which they are added. */
export const THINKING_BUDGETS = { low: 2048, medium: 8192, high: 16_384, xhigh: 16_384, max: 20_480 };

/**
 * Models differ in which fields they take, also those of one vendor, and a refusal names the field that it is about. This
 * makes the request that the model will take; undefined when the refusal is about something else.
 */
export function withoutRefused(body: Body, refusal: string): Body | undefined {
  const [spare] = /cache_control|eager_input_streaming/.exec(refusal) ?? [];
  if (spare) return without(body, spare);
  if (refusal.includes('reasoning_content'))
    return refusal.includes('unsupported') ? withoutThoughts(body) : withThoughts(body);
  const accepted =
    (/\bcontent\b[^"]{0,60}(string|null|nil)/i.test(refusal) && withEmptyTexts(body)) ||
    (refusal.includes('signature') && withoutSignedThoughts(body));
  if (accepted) return accepted;
  if (/additionalProperties|OBJECT type/.test(refusal)) return withPlainTools(body);
  if (/reasoning|thinking|effort/i.test(refusal)) {
    const { reasoning_effort, reasoning, thinking, enable_thinking, output_config, ...rest } = body;
    // Some use tools only when they don't think, and do so unless they are told not to.
    if (/tools/i.test(refusal) && reasoning_effort !== 'none') return { ...rest, reasoning_effort: 'none' };
    // By Anthropic's protocol DeepSeek wants back what it thought, also in earlier turns, whose thoughts are never sent. It
    // thinks unless it is told not to.
    if (refusal.includes('passed back'))
      return Object(thinking).type === 'disabled' ? undefined : { ...rest, thinking: { type: 'disabled' } };
    if (reasoning_effort === 'xhigh') return { ...rest, reasoning_effort: 'high' };
    if (Object(output_config).effort === 'xhigh') return { ...body, output_config: { effort: 'high' } };
    // Claude's models of version 4.5 think, but want to be told how much. Some refuse the effort first.
    if (Object(thinking).type === 'adaptive') {
      const budget_tokens = THINKING_BUDGETS[(output_config as { effort: keyof typeof THINKING_BUDGETS }).effort];
      const max_tokens = Number(rest.max_tokens) + budget_tokens;
      return { ...rest, max_tokens, thinking: { type: 'enabled', budget_tokens } };
    }
    // Who doesn't think may not take so high a limit either.
    const { budget_tokens } = Object(thinking);
    if (budget_tokens) rest.max_tokens = Number(rest.max_tokens) - budget_tokens;
    return ifShorter(rest, body);
  }
  // Anthropic's protocol, where the system's prompt has a field of its own, requires a limit.
  if (!/max_\w{0,20}tokens|in the completion/.test(refusal) || body.system) return undefined;
  const { max_tokens, max_completion_tokens, ...rest } = body;
  return Number(max_tokens) > SMALL_LIMIT ? { ...rest, max_tokens: SMALL_LIMIT } : ifShorter(rest, body);
}

/** Relays that ask Claude at another vendor refuse what only spares time or money, wherever it stands. */
function without(body: Body, field: string): Body | undefined {
  const plain = JSON.stringify(body, (name, value) => (name === field ? undefined : value));
  return plain === JSON.stringify(body) ? undefined : JSON.parse(plain);
}

interface SentTool {
  function: { parameters?: { properties: object; additionalProperties?: boolean } };
}

/** Services that translate for Gemini pass on what its schemas don't have: a ban on other fields, and empty objects. */
function withPlainTools(body: Body): Body | undefined {
  const tools = (body.tools ?? []) as SentTool[];
  if (!tools.some((tool) => tool.function.parameters?.additionalProperties === false)) return undefined;
  const plain = ({ function: { parameters, ...called }, ...tool }: SentTool) => {
    const { additionalProperties, ...schema } = parameters!;
    const isEmpty = Object.keys(schema.properties).length === 0;
    return { ...tool, function: isEmpty ? called : { ...called, parameters: schema } };
  };
  return { ...body, tools: tools.map(plain) };
}

const ifShorter = (rest: Body, body: Body) => (Object.keys(rest).length < Object.keys(body).length ? rest : undefined);

/**
 * Vendors that want earlier answers back with their thoughts want this also of answers that had none. An empty text counts
 * as missing.
 */
export function withThoughts(body: Body): Body | undefined {
  const messages = body.messages as Body[];
  const isIncomplete = (message: Body) => message.role === 'assistant' && message.reasoning_content === undefined;
  if (!messages.some(isIncomplete)) return undefined;
  return {
    ...body,
    messages: messages.map((message) => (isIncomplete(message) ? { ...message, reasoning_content: ' ' } : message)),
  };
}

/**
 * Some servers on the writer's own computer want a text also with tool calls, where the model has written none. Others want
 * none that is empty.
 */
function withEmptyTexts(body: Body): Body | undefined {
  const messages = body.messages as Body[];
  if (!messages.some(({ content }) => content === null)) return undefined;
  return { ...body, messages: messages.map((message) => ({ ...message, content: message.content ?? '' })) };
}

/** Relays ask several vendors in turn, and none takes what another has signed. Only Anthropic's protocol has such parts. */
function withoutSignedThoughts(body: Body): Body | undefined {
  const messages = body.messages as { content: { type: string }[] }[];
  const isThought = ({ type }: { type: string }) => type.includes('thinking');
  if (!body.system || !messages.some(({ content }) => content.some(isThought))) return undefined;
  const withoutThem = messages.map(({ content, ...message }) => ({
    ...message,
    content: content.filter((part) => !isThought(part)),
  }));
  return { ...body, messages: withoutThem };
}

/** Other vendors refuse thoughts, also their own. */
function withoutThoughts(body: Body): Body | undefined {
  const messages = body.messages as Body[];
  if (!messages.some((message) => message.reasoning_content)) return undefined;
  return { ...body, messages: messages.map(({ reasoning_content, ...message }) => message) };
}
