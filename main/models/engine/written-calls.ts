import { isPlainObject } from '#shared/values';
import { readWrittenJson } from '../../written-json';

/** What a tool call begins with that a model has written, or the beginning of a tag that may still become that. */
const CALL = /<(?:function=|[^\s<>]{0,20}(?:tool.call|function_call|invoke))|<[^\s<>]{0,30}$/g;
/** A call names its tool within so many characters. Otherwise the text is about calls, as in a novel with an AI. */
const MAX_MARKS = 100;

/** The part of a text that belongs to no call, whatever still comes, and so can be shown at once. */
export function textBeforeCalls(written: string, toolNames: readonly string[]): string {
  if (toolNames.length === 0) return written;
  for (const { index } of written.matchAll(CALL)) {
    const marks = written.slice(index, index + MAX_MARKS);
    if (marks.length < MAX_MARKS || toolNames.some((name) => marks.includes(name))) return written.slice(0, index);
  }
  return written;
}

/** What stands before each call, and what may stand before its name. */
const BEGIN = /<tool_call>|<function=|<[^\s<>]*invoke name="|<[|｜]tool.call.begin[|｜]>/;
const NAME = /^\s*(?:\{\s*"name"\s*:\s*"|functions\.|function<｜tool▁sep｜>)?(\w+)/;
/** Behind it some models go on, as with what they expect the tool to answer. */
const END = /<\/[^\s<>]*(?:tool_call|function|invoke)>|<[|｜]tool.call.end/;
/** An argument with a tag of its own, and what stands before it. */
const TAG = /<[^\s<>]*parameter(?:=| name=")|<arg_key>/;
const ARGUMENT = /^(\w+)[^>]*>(?:\s*<arg_value>)?\n?(.*?)\n?<\/[^\s<>]*(?:parameter|arg_value)>/s;
/** A call as an example, in a block of code behind which the text goes on. */
const QUOTED = /<\/tool_call>\s*```\s*[^\s`]/;

/**
 * The tool calls in a text. Each model writes them in a form of its own, which its server should read but, above all on
 * the writer's own computer, often does not. Those of Kimi and DeepSeek are JSON. Qwen has this, too, and a tag for each
 * argument, as have GLM, MiniMax and newer models of DeepSeek in other words. `args` is undefined when a call was cut off.
 */
export function callsIn(written: string, toolNames: readonly string[]): { name: string; args: unknown }[] {
  const calls = QUOTED.test(written) ? [] : written.split(BEGIN).slice(1);
  return calls.flatMap((call) => {
    const [, name = ''] = NAME.exec(call) ?? [];
    if (!toolNames.includes(name)) return [];
    const [own = ''] = call.split(END, 1);
    const [start = '', ...tagged] = own.split(TAG);
    if (start.includes('{')) {
      const json = readWrittenJson(start.slice(start.indexOf('{'), start.lastIndexOf('}') + 1));
      return { name, args: isPlainObject(json) && json.name === name ? (json.arguments ?? {}) : json };
    }
    const args = tagged.map((written) => ARGUMENT.exec(written));
    const isWhole = own !== call && !args.includes(null);
    return { name, args: isWhole ? Object.fromEntries(args.map((arg) => arg!.slice(1))) : undefined };
  });
}
