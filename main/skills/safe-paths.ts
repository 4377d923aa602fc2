import { closeSync, lstatSync, openSync, readSync, statSync } from 'node:fs';

/** How much of one file is read for a hash or a listing. */
export const MAX_SKILL_FILE_READ_BYTES = 256 * 1024;

/** The start of a file as text. A character that is cut at the limit becomes U+FFFD; a byte-order mark stays. */
export const readBoundedUtf8File = (realFilePath: string, maxBytes?: number): string =>
  readStart(realFilePath, maxBytes).toString('utf8');

export function readStart(realFilePath: string, maxBytes = MAX_SKILL_FILE_READ_BYTES): Buffer {
  const file = openSync(realFilePath, 'r');
  try {
    const wanted = Math.min(statSync(realFilePath).size, Math.max(0, maxBytes));
    const bytes = Buffer.alloc(wanted);
    let read = 0;
    for (let got = -1; read < wanted && got !== 0; read += got) got = readSync(file, bytes, read, wanted - read, read);
    return bytes.subarray(0, read);
  } finally {
    closeSync(file);
  }
}

export const isLink = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false;

/** Whether there is a folder at the path that is not a link to one. */
export const isRealFolder = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
