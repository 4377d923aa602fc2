import { randomUUID } from 'node:crypto';
import { givenArguments } from '../../tool-arguments';
import { readWrittenJson } from '../../written-json';
import type { EngineTool } from './options';
import { MAX_THOUGHT_CHARS } from './returned-thoughts';
import { type AnswerListeners, tellThoughtsApart } from './tagged-thoughts';
import { type AnswerPart, type ClientOptions, callsOfOwnForm } from './vendors';
import { callsIn, textBeforeCalls } from './written-calls';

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

export interface ToolCall {
  id: string;
  name: string;
  /** As the tool's schema means them; undefined when the model's JSON cannot be read. */
  args?: Record<string, unknown>;
}

export interface Answer {
  /** To be put into the next question as it is, because some vendors want their own fields back. */
  message: Message;
  calls: ToolCall[];
  /** Whether it ended because it had reached the limit of the question. */
  isCut: boolean;
}

/**
 * Puts an answer together: `add` takes its parts as they come and tells the listeners, `end` returns the whole. Both
 * throw when the answer is of no use.
 */
export function collectAnswer(listeners: AnswerListeners, maxOutputTokens: number, tools: readonly EngineTool[] = []) {
  const toolNames = tools.map(({ name }) => name);
  const content: AssistantContent = [];
  const calls: ToolCall[] = [];
  /** The parts that are still being written, by the ids that the library gives them. */
  const open = new Map<string, { text: string; providerOptions?: ClientOptions['providerOptions'] }>();
  /** The text of the answer, and the thoughts that came in it. */
  let said = { text: '' };
  const thought = { type: 'reasoning' as const, text: '' };
  /** The end of the text that may be calls. */
  let held = '';
  const say = (piece: string) => {
    said.text += piece;
    if (piece) listeners.onText(piece);
  };
  const text = tellThoughtsApart({
    onText(piece) {
      held += piece;
      const sure = textBeforeCalls(held, toolNames);
      held = held.slice(sure.length);
      say(sure);
    },
    onThought(piece) {
      thought.text += piece;
      listeners.onThought(piece);
    },
    onTakenBack(piece) {
      const told = piece.slice(0, piece.length - held.length);
      said.text = held = '';
      if (told) listeners.onTakenBack(told);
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
  const call = (given: string, called: string, read: unknown, providerOptions?: ClientOptions['providerOptions']) => {
    // Some give none, or the same to all calls, and then nobody could tell whose result is whose.
    const id = given && calls.every((earlier) => earlier.id !== given) ? given : randomUUID();
    // Some models and servers leave marks around the name, which vendors refuse in the next question.
    const tool = tools.find((each) => called.split(/\W+/).includes(each.name));
    const name = tool?.name ?? called;
    const args = read === undefined ? undefined : givenArguments(read, tool?.inputSchema);
    calls.push({ id, name, args });
    if (calls.length > MAX_CALLS) throw new Error('回答过长，已停止');
    content.push({ type: 'tool-call', toolCallId: id, toolName: name, input: args ?? {}, providerOptions });
  };

  function add(part: AnswerPart): void {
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
          listeners.onThought(part.delta);
        }
        break;
      }
      case 'tool-input-delta':
        count(part.delta);
        break;
      case 'tool-call': {
        const { toolCallId, toolName, input, providerMetadata } = part;
        call(toolCallId, toolName, readWrittenJson(input || '{}'), providerMetadata);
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
        isCut = unified === 'length' || /max_tokens|context_window/i.test(raw ?? '');
        if (part.providerMetadata?.openaiCompatible) providerOptions = part.providerMetadata;
      }
    }
  }

  function end(): Answer {
    text.end();
    if (!hasEnded) throw new Error('The stream ended without finish_reason');
    if (calls.length === 0) {
      const thoughts = [thought, ...content].map((part) => (part.type === 'reasoning' ? part.text : '')).join('');
      // Some models call a tool at the end of their thoughts now and then, and say nothing more.
      const isSilent = !held && !content.some((part) => part.type === 'text' && part.text.trim());
      const isInThoughts = isSilent && thoughts.trimEnd().endsWith('>');
      const written = isInThoughts ? callsIn(thoughts, toolNames).slice(-1) : callsIn(held, toolNames);
      for (const { name, args } of written) call('', name, args);
      if (written.length > 0) held = '';
    }
    say(held);
    // Claude at times writes only line breaks before a call, and its vendor does not take these back.
    const sent = content.filter((part) => part.type !== 'text' || part.text.trim());
    return {
      message: {
        role: 'assistant',
        content: [...(thought.text ? [thought] : []), ...sent],
        providerOptions,
      },
      calls,
      isCut,
    };
  }

  return { add, end };
}
