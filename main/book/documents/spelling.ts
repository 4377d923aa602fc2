import { attempt } from '../../attempt';

/**
 * Models repeat a text, but not always as it is spelled: many write “ and ” as ", Qwen writes 18岁 as 18 岁, and some write
 * \n for a line break.
 */

const MARKS = [
  ['"', '“', '”'],
  ["'", '‘', '’'],
] as const;
const ADDED_BLANKS = /(?<=\p{Script=Han}) (?=[\da-z])|(?<=[\da-z]) (?=\p{Script=Han})/giu;

/** What a model may have meant by this passage, each time that it stands in the text. */
export function findAlike(text: string, passage: string): readonly string[] {
  const pattern = passage
    .replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
    .replace(ADDED_BLANKS, ' ?')
    .replaceAll('\\\\n', '\\n')
    .replace(/["“”]/g, '["“”]')
    .replace(/['‘’]/g, "['‘’]");
  // A passage of fifty pages is too long for an expression.
  return attempt(() => text.match(new RegExp(pattern, 'g'))) ?? [];
}

/**
 * What shall replace a passage, spelled like that. `asked` is how the model has written the passage, and `before` the
 * document up to there, which may end within a quotation.
 */
export function spelledLike(passage: string, asked: string, before: string, replacement: string): string {
  const isWriters = (at: number) => passage.includes(replacement.slice(at - 1, at + 2));
  const hasAddedBlanks = asked.split(' ').length > passage.split(' ').length;
  const unspaced = replacement.replace(ADDED_BLANKS, (blank, at) => (isWriters(at) ? blank : ''));
  const given = hasAddedBlanks ? unspaced : replacement;
  const words = passage.replace(/<[^<>]*>/g, '');
  return MARKS.reduce(
    (text, [plain, opening, closing]) => {
      if (!words.includes(opening) && !words.includes(closing)) {
        return words.includes(plain) ? text.replaceAll(opening, plain).replaceAll(closing, plain) : text;
      }
      let isOpen = before.lastIndexOf(opening) > Math.max(before.lastIndexOf(closing), before.lastIndexOf('\n'));
      // Tags, as around coloured words, keep their marks, and so do words such as don't.
      return text.replace(/<[^<>]*>|[a-z]'(?=[a-z])|./gis, (part) => {
        const mark = part !== plain ? part : isOpen ? closing : opening;
        // Each paragraph begins anew.
        isOpen = mark === opening || (isOpen && mark !== closing && mark !== '\n');
        return mark;
      });
    },
    // An apostrophe, as in “I’m”, looks like a closing mark.
    words.includes('’') ? given.replace(/(?<=[a-z])'(?=[a-z])/gi, '’') : given,
  );
}
