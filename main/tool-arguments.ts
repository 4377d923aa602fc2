import { isPlainObject } from '#shared/values';
import { readWrittenJson } from './written-json';

/** What a model is told that makes the same change twice in a row. */
export const DONE_BEFORE = '刚才已经用同样的参数执行过，这次没有再执行。请继续下一步';

interface Schema {
  type?: string;
  properties?: Record<string, Schema>;
  items?: Schema;
}

/**
 * The arguments of a tool call as the tool's JSON schema means them. Models write null for what they leave out, and some
 * an empty list for none. Many write a list, a record or a number as a text, and so does Claude Code on the way to a
 * server.
 */
export function givenArguments(given: unknown, schema: Schema = {}): Record<string, unknown> {
  const args = unquoted(given, schema);
  // Whoever takes a null for an empty text would empty a file.
  return isPlainObject(args) ? Object.fromEntries(Object.entries(args).filter(([, value]) => value !== null)) : {};
}

function unquoted(given: unknown, { type = 'string', properties = {}, items }: Schema = {}): unknown {
  const isQuoted = typeof given === 'string' && type !== 'string';
  // Qwen writes True and False.
  const read = (json: string) => readWrittenJson(type === 'boolean' ? json.toLowerCase() : json);
  const value: unknown = isQuoted ? (read(given) ?? given) : given;
  if (Array.isArray(value)) return value.map((each) => unquoted(each, items));
  if (!isPlainObject(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, each]) => [name, unquoted(each, properties[name])]));
}
