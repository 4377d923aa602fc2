/** What a model gets of a chapter around a gap that it fills, and what is taken away when it repeats some of that. */
import { splitsCharacter, type TextRange } from './cut';

/** The most characters of a chapter that are sent. */
export const CHAPTER_BUDGET = 5200;
/** So many of them come from before the gap, when there is as much. */
export const LEAST_BEFORE = 3400;

export interface ExpansionChapterContext {
  before: string;
  after: string;
  earlierTextOmitted: boolean;
  laterTextOmitted: boolean;
}

/** The text around a gap, without comments that are cut by the edge of what is sent. */
export function chapterContext(text: string, { from, to }: TextRange): ExpansionChapterContext {
  const later = Math.max(0, text.length - to);
  const left = Math.min(from, Math.max(LEAST_BEFORE, CHAPTER_BUDGET - later));
  const right = Math.min(later, CHAPTER_BUDGET - left);
  const before = excerpt(text, from - left, from);
  const after = excerpt(text, to, to + right);
  return {
    before: startsInComment(text, from - left) ? afterComment(before) : before,
    after: right < later ? withoutOpenComment(after) : after,
    earlierTextOmitted: left < from,
    laterTextOmitted: right < later,
  };
}

/** The text between two offsets; a character at an edge that would be cut in half is left out. */
function excerpt(text: string, start: number, end: number): string {
  const from = Math.max(0, start);
  const to = Math.min(text.length, end);
  return text.slice(
    splitsCharacter(text, from) ? from + 1 : from,
    Math.max(0, splitsCharacter(text, to) ? to - 1 : to),
  );
}

const COMMENT_MARK = '%%';

const isOdd = (text: string) => text.split(COMMENT_MARK).length % 2 === 0;

const startsInComment = (text: string, offset: number) => offset > 0 && isOdd(text.slice(0, offset));

/** The rest of a comment whose beginning was cut off is removed: it is a note that the writer keeps to themself. */
function afterComment(text: string): string {
  const end = text.indexOf(COMMENT_MARK);
  return end < 0 ? '' : text.slice(end + COMMENT_MARK.length);
}

const withoutOpenComment = (text: string) => (isOdd(text) ? text.slice(0, text.lastIndexOf(COMMENT_MARK)) : text);

const SENTENCE_END_RE = /[。！？；.!?;\n][”’」』"']{0,2}$/;
/** Looks only where a sentence begins: a model may write a long text without any end. */
const LAST_SENTENCE_RE = /(?<![^。！？；.!?;\n])[^。！？；.!?;\n]+[。！？；.!?;\n]+[”’」』"']{0,2}$/;
const CLAUSE_END_RE = /[，、,：:。！？；.!?;\n]/;
/** How a sentence or a line of speech breaks off before a gap inside it, and how it goes on behind it. */
const BREAKS_OFF_RE = /[，、；：“‘「『]$/;
const GOES_ON_RE = /^[，。、；：！？”’」』]/;
const HEADING_RE = /(?<=^|\n)#{1,6} .*$/;
const QUOTES = ['“”', '‘’', '「」', '『』'];
const LONGEST_ECHO = 320;
const SHORTEST_ECHO = 8;

/** Removes what the model repeated of the text around the gap: whole sentences, or parts of the one with the gap. */
export function trimRepeatedContext(generated: string, context: { before: string; after: string }): string {
  const left = context.before.trimEnd();
  const right = context.after.trimStart();
  const [heading] = HEADING_RE.exec(left) ?? [];
  let text = heading && generated.startsWith(`${heading}\n`) ? generated.slice(heading.length).trimStart() : generated;
  const goesOn = GOES_ON_RE.test(right);
  const isWithin = goesOn || BREAKS_OFF_RE.test(left);
  const echoBefore = longestEcho(left, isWithin, (length) => {
    const start = left.length - length;
    return (
      text.startsWith(left.slice(start)) &&
      (isWithin || SENTENCE_END_RE.test(left)) &&
      (start === 0 || SENTENCE_END_RE.test(left.slice(Math.max(0, start - 3), start)))
    );
  });
  if (echoBefore) text = text.slice(echoBefore).trimStart();
  const echoAfter = longestEcho(right, goesOn, (length) => {
    const head = right.slice(0, length);
    return text.endsWith(head) && SENTENCE_END_RE.test(head);
  });
  if (echoAfter) text = text.slice(0, -echoAfter).trimEnd();
  const last = LAST_SENTENCE_RE.exec(text);
  if (last && repeatedClause(last[0].trimStart(), right)) text = text.slice(0, last.index).trimEnd();
  return withoutDoubledMarks(text, left, right);
}

/** A short sentence may come twice in a text, but not the beginning or the end of the one that has the gap. */
function longestEcho(around: string, isWithin: boolean, isEcho: (length: number) => boolean): number {
  const shortest = isWithin ? 1 : SHORTEST_ECHO;
  for (let length = Math.min(LONGEST_ECHO, around.length); length >= shortest; length--) {
    if (isEcho(length)) return length;
  }
  return 0;
}

/** Models end each sentence, and put speech in quotation marks, also where the chapter has these marks already. */
function withoutDoubledMarks(generated: string, left: string, right: string): string {
  let text = generated;
  for (const [open, close] of QUOTES as Iterable<[string, string]>) {
    if (left.endsWith(open) && text.startsWith(open)) text = text.slice(1);
    const isClosedTwice = text.split(close).length > text.split(open).length;
    if (isClosedTwice && right.startsWith(close) && text.endsWith(close)) text = text.slice(0, -1);
  }
  return /^[，。、；：！？]/.test(right) ? text.replace(/[，。、；：！？]+$/, '') : text;
}

/** Whether two texts begin with the same clause, of which one may have a character more. */
export function repeatedClause(generated: string, existing: string): boolean {
  const [short, long] = [generated, existing]
    .map((text) => text.split(CLAUSE_END_RE, 1)[0]!.trim())
    .sort((a, b) => a.length - b.length) as [string, string];
  if (short.length < 6 || long.length > 80) return false;
  if (short === long) return true;
  if (long.length !== short.length + 1 || short.slice(0, 2) !== long.slice(0, 2)) return false;
  if (short.slice(-2) !== long.slice(-2)) return false;
  let at = 2;
  while (short[at] === long[at]) at++;
  return short === long.slice(0, at) + long.slice(at + 1);
}
