import { cleanMarkdownForPrompt, stripInlineMarkdownFormatting } from '#shared/text/clean-text';
import { shorten } from '#shared/text/cut';
import { isSeparator } from '#shared/text/paragraph-line';

/** Short forms of a note's text, for lists and boards. They take text that `cleanMarkdownForPrompt` has cleaned. */

const MAX_SUMMARY_CHARS = 280;
const MAX_PREVIEW_CHARS = 120;
const MAX_PREVIEW_LINES = 3;

/** The beginning of the text on one line. */
export const summarizeMarkdown = (cleaned: string) =>
  shorten(onOneLine(ENOUGH_FOR_SUMMARY_RE.exec(cleaned)![0]), MAX_SUMMARY_CHARS);

/** More visible characters than a summary has, so that the rest of a long text need not be read. */
const ENOUGH_FOR_SUMMARY_RE = new RegExp(`^(?:\\s*\\S){0,${MAX_SUMMARY_CHARS + 1}}`);

/** The first paragraph on one line; the first heading when there is none. */
export function extractFirstParagraphSynopsis(cleaned: string): string {
  let paragraph = '';
  let heading = '';
  for (const line of trimmedLines(cleaned)) {
    const title = headingOf(line);
    const text = title === undefined && !isSeparator(line) && stripInlineMarkdownFormatting(withoutMarkers(line));
    if (text) paragraph = onOneLine(`${paragraph} ${text}`);
    // In many novels no blank line ends it before the end of the chapter.
    if (paragraph && (!text || paragraph.length > MAX_PREVIEW_CHARS)) break;
    heading ||= title ?? '';
  }
  return shorten(paragraph || onOneLine(heading), MAX_PREVIEW_CHARS);
}

/** The first lines of a text that say something; the first heading when none does. */
export function extractBoardCleanPreview(raw: string): string {
  const kept: string[] = [];
  let heading = '';
  for (const line of trimmedLines(cleanMarkdownForPrompt(raw))) {
    const title = headingOf(line);
    heading ||= title ?? '';
    if (title !== undefined || isSeparator(line)) continue;
    const text = onOneLine(stripInlineMarkdownFormatting(withoutMarkers(line)));
    if (text && kept.push(text) === MAX_PREVIEW_LINES) break;
  }
  return shorten((kept.join('\n') || heading).trim(), MAX_PREVIEW_CHARS);
}

/** One at a time, as the first few usually suffice. */
function* trimmedLines(text: string): Generator<string> {
  for (let from = 0, to = 0; to >= 0; from = to + 1) {
    to = text.indexOf('\n', from);
    yield text.slice(from, to < 0 ? undefined : to).trim();
  }
}

const onOneLine = (text: string) => text.replace(/\s+/g, ' ').trim();
const headingOf = (line: string) => /^#{1,6}\s+(.*)$/.exec(line)?.[1];

const withoutMarkers = (line: string) =>
  line
    .replace(/^[-*+]\s+/, '')
    .replace(/^\d+\.\s+/, '')
    .replace(/^>\s?/, '');
