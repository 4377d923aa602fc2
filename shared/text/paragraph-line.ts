/** Matches the beginnings of lines that are no paragraphs. */
const STRUCTURE_RE = new RegExp(
  ['```', '#{1,6}(?:\\s|$)', '>', '[-*+]\\s', '[0-9]+[.)]\\s', '(?:[-*_~][ \\t]*){3,}$', '\\|', '<!--|%%']
    .map((start) => `^[ \\t]*(?:${start})`)
    .join('|'),
);

/** Whether a line is a paragraph of prose, and no heading, list, quotation, rule or the like. */
export const isParagraphLine = (line: string): boolean => line.trim() !== '---' && !STRUCTURE_RE.test(line);
