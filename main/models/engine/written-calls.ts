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
/** A call as an example, in a block of code behind which the text goes on. */
const QUOTED = /<\/tool_call>\s*```\s*[^\s`]/;
/** JSON that the call consists of, or that follows its name behind marks. */
const IN_JSON = /^[^{<]*(?:<[|｜]tool[^<>]*>[^{<]*)*(\{.*?)(?:<(?:\/tool_call|[|｜]tool)|$)/s;

/**
 * The tool calls in a text. Each model writes them in a form of its own, which its server should read but, above all on
 * the writer's own computer, often does not. Those of Kimi and DeepSeek are JSON. Qwen has this, too, and a tag for each
 * argument, as have GLM, MiniMax and newer models of DeepSeek in other words. `args` is undefined when a call was cut off.
 */
export function callsIn(written: string, toolNames: readonly string[]): { name: string; args: unknown }[] {
  const calls = QUOTED.test(written) ? [] : written.split(BEGIN).slice(1);
  return calls.flatMap((call) => {
    const [, name = ''] = NAME.exec(call) ?? [];
    const [, json] = IN_JSON.exec(call) ?? [];
    return toolNames.includes(name) ? { name, args: json ? inJson(json, call) : inTags(call) } : [];
  });
}

function inJson(json: string, call: string): unknown {
  const read = readWrittenJson(json.slice(0, json.lastIndexOf('}') + 1));
  return /^\s*\{/.test(call) && isPlainObject(read) ? (read.arguments ?? {}) : read;
}

function inTags(call: string): unknown {
  const fields = call
    .split(/<[^\s<>]*parameter(?:=| name=")|<arg_key>/)
    .slice(1)
    .map((field) => /^(\w+)[^>]*>(?:\s*<arg_value>)?\n?(.*?)\n?<\/[^\s<>]*(?:parameter|arg_value)>/s.exec(field));
  const isWhole = /<\/[^\s<>]*(?:tool_call|function|invoke)>/.test(call) && !fields.includes(null);
  return isWhole ? Object.fromEntries(fields.map((field) => field!.slice(1))) : undefined;
}

/** The call that thoughts end with. Some models call a tool there now and then, and say nothing more. */
export const callAtEndOf = (thoughts: string): string =>
  thoughts.trimEnd().endsWith('>') ? `<tool_call>${thoughts.split(BEGIN).slice(1).at(-1) ?? ''}` : '';
