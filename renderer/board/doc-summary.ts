import { cutText } from '#shared/text/cut';
import { frontMatterEnd } from '#shared/text/front-matter';

/** The beginning of a document as plain text on one line. */
export function extractDocSummarySnippet(markdown: string, maxChars = 180): string {
  const text = markdown
    .slice(frontMatterEnd(markdown))
    .split('\n')
    .map(withoutMarks)
    .filter(Boolean)
    .join(' ')
    .replace(/\s+/g, ' ')
    .trim();
  return text.length > maxChars ? `${cutText(text, maxChars - 1)}…` : text;
}

const withoutMarks = (line: string): string =>
  line
    .replace(/^#{1,6}\s+/, '')
    .replace(/^>\s?/, '')
    .replace(/^[-*+]\s+/, '')
    .replace(/^\d+\.\s+/, '')
    .replace(/[*_`~]/g, '')
    .trim();
