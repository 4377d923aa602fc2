/** What a model says to one request. Lists are sent piece by piece. */
export interface StubReply {
  thinking?: string | string[];
  /** Thoughts in the form that OpenRouter has for them beside the usual one. */
  details?: object[];
  text?: string | string[];
  /** Arguments that are a text are sent as they are. */
  toolCalls?: { name: string; args?: unknown; id?: string }[];
  /** The model ended because its answer became too long. */
  tooLong?: boolean;
  /** Why the answer ended, in the server's own word. Null for a plain [DONE], which some add to Anthropic's end too. */
  end?: string | null;
  /** An event behind everything else, in a form of the server's own. */
  event?: object | null;
  /** Milliseconds before each piece. */
  delay?: number;
  /** Everything but the end has been sent when this is awaited. A client that aborts ends the wait. */
  hold?: Promise<unknown>;
  /** The connection ends before the answer does; "broken" as it does without a network. */
  cut?: boolean | 'broken';
  /** The server never closes the connection. */
  staysOpen?: boolean;
  /** What the server calls the stream, when that is wrong. */
  contentType?: string;
}

const piecesOf = (text: string | string[] = []) => [text].flat();

/** How a model's answers are written. */
interface Protocol {
  /** The events of a stream, and what ends it. */
  stream(reply: StubReply): { content: string[]; end: string };
  whole(reply: StubReply): object;
}

/** The protocol that is spoken at this path of a model's server. */
export function protocolOf(path: string): Protocol {
  if (/\/messages\b/.test(path)) return anthropic;
  if (path.endsWith('/responses')) return responses;
  return /:\w+/.test(path) ? gemini : openai;
}

const openai: Protocol = {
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
      // Those that don't say why also leave out the last blank line.
      end: `${chunk({}, finishOf(reply))}data: [DONE]\n${reply.end === null ? '' : '\n'}`,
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

const finishOf = ({ toolCalls, tooLong, end = tooLong ? 'length' : toolCalls ? 'tool_calls' : 'stop' }: StubReply) =>
  end;

const anthropic: Protocol = {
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
        event('message_stop') +
        (reply.end === null ? 'data: [DONE]\n\n' : ''),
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

/** OpenAI's newer protocol, `/v1/responses`. */
const responses: Protocol = {
  stream(reply) {
    const event = (type: string, fields: object) => `event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`;
    const whole = responses.whole(reply) as { output: { type: string; id: string }[] };
    return {
      content: [
        event('response.created', { response: { ...whole, status: 'in_progress', output: [] } }),
        ...whole.output.flatMap((item, output_index) => [
          event('response.output_item.added', { output_index, item }),
          ...(item.type === 'message' ? piecesOf(reply.text) : []).map((delta) =>
            event('response.output_text.delta', { item_id: item.id, output_index, content_index: 0, delta }),
          ),
          event('response.output_item.done', { output_index, item }),
        ]),
      ],
      end: event('response.completed', { response: whole }),
    };
  },

  whole(reply) {
    const text = piecesOf(reply.text).join('');
    const message = { type: 'message', id: newId(), role: 'assistant', content: [{ type: 'output_text', text }] };
    const calls = (reply.toolCalls ?? []).map(({ name, args = {} }) => ({
      ...(typeof args === 'string'
        ? { type: 'custom_tool_call', input: args }
        : { type: 'function_call', arguments: JSON.stringify(args) }),
      id: newId(),
      call_id: newId(),
      name,
    }));
    const usage = { input_tokens: 1, output_tokens: 1, total_tokens: 2 };
    return {
      id: newId(),
      object: 'response',
      status: 'completed',
      output: [...(text ? [message] : []), ...calls],
      usage,
    };
  },
};

/** Google's protocol, `/v1beta/models/<model>:streamGenerateContent`. */
const gemini: Protocol = {
  stream: (reply) => ({
    content: geminiParts(reply).map((part) => `data: ${JSON.stringify(geminiAnswer([part]))}\n\n`),
    end: `data: ${JSON.stringify(geminiAnswer([{ text: '' }], 'STOP'))}\n\n`,
  }),
  whole: (reply) => geminiAnswer(geminiParts(reply), 'STOP'),
};

const geminiParts = (reply: StubReply): object[] => [
  ...piecesOf(reply.thinking).map((text) => ({ text, thought: true })),
  ...piecesOf(reply.text).map((text) => ({ text })),
  ...(reply.toolCalls ?? []).map(({ name, args = {} }) => ({ functionCall: { name, args } })),
];

const geminiAnswer = (parts: object[], finishReason?: string) => ({
  candidates: [{ index: 0, content: { role: 'model', parts }, finishReason }],
  usageMetadata: { promptTokenCount: 1, candidatesTokenCount: 1, totalTokenCount: 2 },
});
