import { cutText } from './text/cut';

const MAX_CHARS = 80;

/** The name, without ".md", of the document that a card with this title is exported to. */
export function cardFileName(title: string): string {
  const name = title
    // biome-ignore lint/suspicious/noControlCharactersInRegex: Windows refuses these in names too.
    .replace(/[<>:"/\\|?*\x00-\x1f]/g, '-')
    .replace(/\s+/g, ' ')
    .replace(/^\.+|[. ]+$/g, '')
    .trim();
  return cutText(name, MAX_CHARS) || '未命名卡片';
}
