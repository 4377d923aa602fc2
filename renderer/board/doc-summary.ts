import { cleanMarkdownForPrompt, cleanMarkdownForPureCopy } from '#shared/text/clean-text';
import { shorten } from '#shared/text/cut';

/** The beginning of a document as plain text on one line. Of a chapter that is only planned, it shows the prompts. */
export const extractDocSummarySnippet = (markdown: string, maxChars = 180): string =>
  shorten(
    (cleanMarkdownForPureCopy(markdown) || cleanMarkdownForPrompt(markdown))
      .replace(/^(?:[-*+]|\d+\.)\s+/gm, '')
      .replace(/\s+/g, ' '),
    maxChars,
  );
