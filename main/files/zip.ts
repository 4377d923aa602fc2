import { isUtf8 } from 'node:buffer';
import type { Entry } from 'yauzl';

const MIB = 1024 * 1024;
/** For the names, remarks and other notes on all files. A reader keeps many times as much for them. */
const MAX_LIST_BYTES = 16 * MIB;

interface ZipLimits {
  /** Names the archive in messages. */
  label: string;
  maxEntries: number;
  /** For one unpacked file. */
  maxEntryBytes: number;
  /** For all files that are unpacked. */
  maxTotalBytes: number;
}

/** A file or folder in a ZIP archive. */
interface ZipEntry {
  /** As it is stored: with whatever separators, and perhaps leading out of the archive. */
  name: string;
  isFolder: boolean;
  /**
   * Unpacks the file. It ends with an error as soon as the file is larger than allowed, whatever size the archive
   * claims. Await each before the next, because they share a limit.
   */
  read(): Promise<Buffer>;
}

/**
 * Lists a ZIP archive from elsewhere, in its own order. Returns null when it holds too many entries, because a small
 * archive can name millions.
 */
export async function listZipEntries(bytes: Buffer, limits: ZipLimits): Promise<ZipEntry[] | null> {
  const { label, maxEntries, maxEntryBytes, maxTotalBytes } = limits;
  const { fromBufferPromise, getFileNameLowLevel } = await import('yauzl');
  // Names are decoded here: the reader itself would clean them, or refuse them with a message of its own.
  const archive = await fromBufferPromise(bytes, { decodeStrings: false, lazyEntries: true });
  if (archive.entryCount > maxEntries) return null;
  const entries: ZipEntry[] = [];
  let listBytes = 0;
  let room = maxTotalBytes;
  for await (const entry of archive.eachEntry()) {
    listBytes += entry.fileNameLength + entry.extraFieldLength + entry.fileCommentLength;
    if (listBytes > MAX_LIST_BYTES) throw new Error(`${label} 中央目录元数据过大，已拒绝解析`);
    const { generalPurposeBitFlag: flags, fileNameRaw, extraFields } = entry;
    const name = guessedName(entry) ?? getFileNameLowLevel(flags, fileNameRaw, extraFields, true);
    const assertWithin = (size: number) => {
      if (size > maxEntryBytes) {
        throw new Error(`${label} 单条目解压大小超过 ${Math.round(maxEntryBytes / MIB)}MB 上限: ${name}`);
      }
      if (size > room) throw new Error(`${label} 累计解压大小超过安全上限`);
    };
    const read = async () => {
      assertWithin(entry.uncompressedSize);
      const chunks: Buffer[] = [];
      let size = 0;
      // Leaving the loop ends the stream.
      for await (const chunk of await archive.openReadStreamPromise(entry)) {
        size += chunk.length;
        assertWithin(size);
        chunks.push(chunk);
      }
      room -= size;
      return Buffer.concat(chunks);
    };
    entries.push({ name, isFolder: /[\\/]$/.test(name), read });
  }
  return entries;
}

const UTF8_FLAG = 0x800;
const UNICODE_PATH_FIELD = 0x7075;

/** macOS writes names in UTF-8 and a Chinese Windows in GBK, and neither says so. */
function guessedName({ generalPurposeBitFlag, fileNameRaw, extraFields }: Entry): string | undefined {
  const isTold = generalPurposeBitFlag & UTF8_FLAG || extraFields.some(({ id }) => id === UNICODE_PATH_FIELD);
  return isTold ? undefined : new TextDecoder(isUtf8(fileNameRaw) ? 'utf-8' : 'gb18030').decode(fileNameRaw);
}
