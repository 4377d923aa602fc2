import { isPlainObject } from '#shared/values';
import { readWrittenJson } from '../../written-json';

/** What a tool call begins with that a model has written, or the beginning of a tag that may still become that. */
export const CALL = /<(?:function=|[^\s<>]{0,20}(?:tool_call|function_call|invoke))|<[^\s<>]{0,30}$/;

/**
 * The tool calls in a text. Each model writes them in a form of its own, which its server should read but, above all on
 * the writer's own computer, often does not. Qwen has two: JSON, and a tag for each argument, as GLM, DeepSeek and MiniMax
 * have in other words. `args` is undefined when a call was cut off.
 */
export function callsIn(written: string, toolNames: readonly string[]): { name: string; args: unknown }[] {
  const calls = written.split(/<tool_call>|<function=|<[^\s<>]*invoke name="/).slice(1);
  return calls.flatMap((call) => {
    const [, name = ''] = /^\s*(?:\{\s*"name"\s*:\s*")?(\w+)/.exec(call) ?? [];
    return toolNames.includes(name) ? { name, args: /^\s*\{/.test(call) ? inJson(call) : inTags(call) } : [];
  });
}

function inJson(call: string): unknown {
  const read = readWrittenJson(call.split('</tool_call>', 1)[0]!);
  return isPlainObject(read) ? (read.arguments ?? {}) : undefined;
}

function inTags(call: string): unknown {
  const fields = call
    .split(/<[^\s<>]*parameter(?:=| name=")|<arg_key>/)
    .slice(1)
    .map((field) => /^(\w+)[^>]*>(?:\s*<arg_value>)?\n?(.*?)\n?<\/[^\s<>]*(?:parameter|arg_value)>/s.exec(field));
  const isWhole = /<\/[^\s<>]*(?:tool_call|function|invoke)>/.test(call) && !fields.includes(null);
  return isWhole ? Object.fromEntries(fields.map((field) => field!.slice(1))) : undefined;
}

/** Qwen calls a tool in its thoughts now and then, and then says nothing more. */
export const callAtEndOf = (thoughts: string): string =>
  thoughts.trimEnd().endsWith('</tool_call>') ? thoughts.slice(thoughts.lastIndexOf('<tool_call>')) : '';
