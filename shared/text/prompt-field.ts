import { cutText } from './cut';

/** A name or text of strangers as one line of a prompt, which can neither open nor end a block there. */
export function sanitizeKbPromptField(raw: unknown, maxLen: number): string {
  const text = String(raw ?? '')
    .replace(/[\r\n\t\0]+/g, ' ')
    .replaceAll('<', '‹')
    .replaceAll('>', '›')
    .replaceAll('【', '[')
    .replaceAll('】', ']')
    .replace(/\s{2,}/g, ' ')
    .trim();
  return cutText(text, maxLen);
}
