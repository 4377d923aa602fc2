import { attempt } from './attempt';

/**
 * What JSON has beside numbers and brackets: lists of texts, names, texts, one that was cut off, and needless commas. A
 * text goes on until its quote is followed by the next name or by brackets.
 */
const PARTS =
  /\[\s*(?:"(?:\\.|[^"\\])*"\s*(?:,\s*)?)*\]|"\w+"\s*:|"((?:\\.|[^\\])*?)"(?=\s*(?:,\s*"\w+"\s*:|(?:,\s*)?[}\]]\s*(?:[,}\]{]|$)))|".*|,(?=\s*[}\]])/gs;

const read = (json: string): unknown => attempt(() => JSON.parse(json));

/**
 * The value of JSON that a model has written; undefined when it was cut off or cannot be read. Many forget to escape
 * quotes and line ends, as in dialogue, or close a bracket twice. Some services put an empty object before it.
 */
export function readWrittenJson(written: string): unknown {
  const value = read(written);
  if (value !== undefined) return value;
  const sound = written.replace(/^\s*\{\s*\}(?=\s*\{)/, '').replace(PARTS, (part, text?: string) => {
    if (text !== undefined) return `"${escaped(text)}"`;
    return part === ',' ? '' : part;
  });
  return read(sound) ?? read(sound.replace(/\}\s*$/, ''));
}

const escaped = (text: string) =>
  text.replace(/\\(?:["\\/bfnrt]|u[\da-fA-F]{4})|[\\"]|\p{Cc}/gu, (part) =>
    part.length > 1 ? part : JSON.stringify(part).slice(1, -1),
  );
