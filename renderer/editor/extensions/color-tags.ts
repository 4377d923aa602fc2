import { COLOR_CLOSE_TAG, colorOpenTag, colorTags, findBalancedColorSpans } from '#shared/text/color-marks';

/** The hidden tags of a line's coloured stretches; a closing tag has no colour. */
export type LineTags = ReturnType<typeof colorTags>;

export const lineColorTags = (lineText: string): LineTags => colorTags(findBalancedColorSpans(lineText));

/** Where an offset gets to without passing anything visible, to the left (-1) or to the right (1). */
export function overColorTags(tags: LineTags, offset: number, side: -1 | 1): number {
  const ordered = side < 0 ? tags.toReversed() : tags;
  return ordered.reduce((at, { from, to }) => {
    if (side < 0) return from < at && at <= to ? from : at;
    return from <= at && at < to ? to : at;
  }, offset);
}

/** The colours around an offset, the innermost last. */
export function openColors(tags: LineTags, offset: number): string[] {
  const open: string[] = [];
  for (const { to, color } of tags) {
    if (to > offset) break;
    if (color) open.push(color);
    else open.pop();
  }
  return open;
}

/** The tags to write between text in one set of colours and text in another. */
export function tagsBetween(before: string[], after: string[]): string {
  let shared = 0;
  while (shared < before.length && before[shared] === after[shared]) shared++;
  return COLOR_CLOSE_TAG.repeat(before.length - shared) + after.slice(shared).map(colorOpenTag).join('');
}
