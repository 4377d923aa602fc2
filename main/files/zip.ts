import type { Entry, ZipFile } from 'yauzl';

const MIB = 1024 * 1024;

/** A file or folder in a ZIP archive. */
interface ZipEntry {
  /** As it is stored: with whatever separators, and perhaps leading out of the archive. */
  name: string;
  isFolder: boolean;
  archive: ZipFile;
  entry: Entry;
}

/**
 * Lists a ZIP archive from elsewhere, in its own order. Returns null when it holds more than `maxEntries`, because a
 * small archive can name millions.
 */
export async function listZipEntries(bytes: Buffer, maxEntries: number): Promise<ZipEntry[] | null> {
  const { fromBufferPromise, getFileNameLowLevel } = await import('yauzl');
  // Names are decoded here: the reader itself would clean them, or refuse them with a message of its own.
  const archive = await fromBufferPromise(bytes, { decodeStrings: false, lazyEntries: true });
  const entries: ZipEntry[] = [];
  for await (const entry of archive.eachEntry()) {
    if (entries.length === maxEntries) return null;
    const name = getFileNameLowLevel(entry.generalPurposeBitFlag, entry.fileNameRaw, entry.extraFields, true);
    entries.push({ name, isFolder: /[\\/]$/.test(name), archive, entry });
  }
  return entries;
}

/**
 * Unpacks one file. It ends with an error as soon as the file is larger than allowed, whatever size the archive claims.
 * `label` names the archive in messages.
 */
export async function readZipEntryWithBudget(
  { name, archive, entry }: ZipEntry,
  limits: { maxEntryBytes: number; remainingTotalBytes: number; label: string },
): Promise<Buffer> {
  const { maxEntryBytes, remainingTotalBytes, label } = limits;
  const assertWithin = (size: number) => {
    if (size > maxEntryBytes) {
      throw new Error(`${label} 单条目解压大小超过 ${Math.round(maxEntryBytes / MIB)}MB 上限: ${name}`);
    }
    if (size > remainingTotalBytes) throw new Error(`${label} 累计解压大小超过安全上限`);
  };
  assertWithin(entry.uncompressedSize);
  const chunks: Buffer[] = [];
  let size = 0;
  // Leaving the loop ends the stream.
  for await (const chunk of await archive.openReadStreamPromise(entry)) {
    size += chunk.length;
    assertWithin(size);
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
