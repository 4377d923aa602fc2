import { isUtf8 } from 'node:buffer';

/** So many readable characters for each broken one mean that the file is UTF-8 and damaged, not in another encoding. */
const READABLE_PER_BROKEN = 20;

/** Null when the text was saved in an encoding from before Unicode. What cannot be read becomes U+FFFD. */
export function decodeUnicode(bytes: Buffer): string | null {
  const [first, second, third] = bytes;
  if (first === 0xff && second === 0xfe) return decode(bytes, 'utf-16le');
  if (first === 0xfe && second === 0xff) return decode(bytes, 'utf-16be');
  const text = decode(bytes, 'utf-8');
  const isUnicode = (first === 0xef && second === 0xbb && third === 0xbf) || isUtf8(bytes) || isMostlyReadable(text);
  return isUnicode ? text : null;
}

/** The same, for what Excel saves and other programs print on a Chinese computer: that may be the old Chinese encoding. */
export const decodeChinese = (bytes: Buffer): string => decodeUnicode(bytes) ?? decode(bytes, 'gb18030');

/** A byte order mark is dropped. */
const decode = (bytes: Buffer, encoding: string) => new TextDecoder(encoding).decode(bytes);

function isMostlyReadable(text: string): boolean {
  let broken = 0;
  let readable = 0;
  for (let at = 0; at < text.length; at++) {
    const unit = text.charCodeAt(at);
    if (unit === 0xfffd) broken++;
    else if (unit > 0x7f) readable++;
  }
  return readable >= broken * READABLE_PER_BROKEN;
}
