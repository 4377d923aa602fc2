import { cutText } from '#shared/text/cut';

/** Small rules by which foreign text is put into a prompt. */

/** One line that cannot be taken for the heading of a section. */
export function cleanPromptLine(raw: unknown, maxLen: number): string {
  return cutText(
    String(raw ?? '')
      .replace(/[\r\n\t\0【】]/g, ' ')
      .trim(),
    maxLen,
  );
}

/** Stands after a part of a text. Without it a model takes the part for the whole, and also writes it back as such. */
export const partNote = (part: string): string => `（以上只是${part}，其余没有附上）`;

export const beginningOf = (text: string, maxLen: number): string =>
  text.length > maxLen ? `${cutText(text, maxLen)}\n${partNote(`开头 ${maxLen} 字`)}` : text;

/** All on one line, ending in "…" when something was cut off. */
export function compactText(raw: unknown, maxLen: number): string {
  return ellipsis(
    String(raw ?? '')
      .replace(/\s+/g, ' ')
      .trim(),
    maxLen,
  );
}

/** At most `maxLen` characters, of which the last is "…" when something was cut off. */
export const ellipsis = (text: string, maxLen: number): string =>
  text.length > maxLen ? `${cutText(text, Math.max(1, maxLen - 1))}…` : text;

export const escapeXmlText = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');

export const escapeXmlAttr = (text: string): string => escapeXmlText(text).replaceAll('"', '&quot;');
