import { decodeUnicode } from '../../sources';

const DETECTOR_SAMPLE_BYTES = 64 * 1024;

/** Reads a text in whatever encoding it was saved. Never fails: what cannot be read becomes U+FFFD. */
export async function decodeBufferSmart(bytes: Buffer): Promise<string> {
  const text = decodeUnicode(bytes);
  if (text !== null) return text;
  const { detect } = await import('jschardet');
  const { encoding } = detect(bytes.subarray(0, DETECTOR_SAMPLE_BYTES));
  return new TextDecoder(encoding && /big5/i.test(encoding) ? 'big5' : 'gb18030').decode(bytes);
}

/** Pictures that are part of a file, as Google Docs and web clippers save them. They are far longer than its words. */
const EMBEDDED_FILES = /data:[\w/+.-]+;base64,[\w+/=]+/g;

export const decodeMarkdown = async (bytes: Buffer) => (await decodeBufferSmart(bytes)).replace(EMBEDDED_FILES, '');
