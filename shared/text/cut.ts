/** Half open, in UTF-16 units. */
export interface TextRange {
  from: number;
  to: number;
}

/** Whether an offset falls between the two halves of one character. */
export function splitsCharacter(text: string, offset: number): boolean {
  return offset > 0 && isHighSurrogate(text.charCodeAt(offset - 1)) && isLowSurrogate(text.charCodeAt(offset));
}

/** The first `max` units of a text, one less where the cut would leave half a character. */
export function cutText(text: string, max: number): string {
  if (text.length <= max) return text;
  return text.slice(0, splitsCharacter(text, max) ? max - 1 : max);
}

/** The last `max` units of a text, one less where the cut would leave half a character. */
export function keepEnd(text: string, max: number): string {
  const from = Math.max(0, text.length - max);
  return text.slice(splitsCharacter(text, from) ? from + 1 : from);
}

/** The beginning of a text that is longer than `max` units, "…" included, in its place. */
export function shorten(text: string, max: number): string {
  return text.length > max ? `${cutText(text, max - 1).trimEnd()}…` : text;
}

/** The text outside the given ranges, which stand in order and never overlap. */
export function withoutRanges(text: string, ranges: readonly TextRange[]): string {
  let rest = '';
  let end = 0;
  for (const { from, to } of ranges) {
    rest += text.slice(end, from);
    end = to;
  }
  return rest + text.slice(end);
}

const isHighSurrogate = (unit: number) => unit >= 0xd800 && unit <= 0xdbff;
const isLowSurrogate = (unit: number) => unit >= 0xdc00 && unit <= 0xdfff;
