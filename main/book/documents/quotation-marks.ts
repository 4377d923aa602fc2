const KINDS = [
  ['"', '“', '”'],
  ["'", '‘', '’'],
] as const;

/** The text with plain quotation marks. It stays as long as it was. */
export const withPlainMarks = (text: string) => text.replace(/[“”]/g, '"').replace(/[‘’]/g, "'");

/**
 * What shall replace a passage of a document, with quotation marks like those of the passage. `before` is the document up
 * to there, which may end within a quotation.
 */
export function withMarksOf(passage: string, before: string, replacement: string): string {
  return KINDS.reduce((text, [plain, opening, closing]) => {
    if (!passage.includes(opening) && !passage.includes(closing)) {
      return passage.includes(plain) ? text.replaceAll(opening, plain).replaceAll(closing, plain) : text;
    }
    let isOpen = before.lastIndexOf(opening) > Math.max(before.lastIndexOf(closing), before.lastIndexOf('\n'));
    const marked = Array.from(text, (character) => {
      const mark = character !== plain ? character : isOpen ? closing : opening;
      // Each paragraph begins anew.
      isOpen = mark === opening || (isOpen && mark !== closing && mark !== '\n');
      return mark;
    });
    return marked.join('');
  }, replacement);
}
