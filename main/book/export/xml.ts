/** Text as it may stand in XML, also within quotes. What XML 1.0 has no way to hold is left out. */
export function escapeXml(text: string): string {
  return text.replace(FORBIDDEN_RE, '').replace(/[&<>"']/g, (character) => ENTITIES[character]!);
}

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&apos;' };

/** Control characters, halves of characters, and two that are none. */
const FORBIDDEN_RE = /[^\t\n\r\x20-\uD7FF\uE000-\uFFFD\u{10000}-\u{10FFFF}]/gu;

export const XML_DECLARATION = '<?xml version="1.0" encoding="UTF-8"?>\n';
