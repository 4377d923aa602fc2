/** Whether a line parts two scenes, or is the first or last one of a code block. */
export const isSeparator = (line: string): boolean => /^\s*(?:```|([-*_~])(?:\s*\1){2,}\s*$)/.test(line);

/** The beginnings of headings, quotations, list items, tables and comments. */
const STRUCTURE_RE = /^[ \t]*(?:#{1,6}(?:\s|$)|>|[-*+]\s|[0-9]+[.)]\s|\||<!--|%%)/;

/** Whether a line is a paragraph of prose. */
export const isParagraphLine = (line: string): boolean => !isSeparator(line) && !STRUCTURE_RE.test(line);
