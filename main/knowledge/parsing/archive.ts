import { listZipEntries, readZipEntryWithBudget } from '../../files';

const MAX_ZIP_CENTRAL_DIR_BYTES = 16 * 1024 * 1024;
const END_BYTES = 22;
const MAX_COMMENT_BYTES = 65_535;

interface ArchiveLimits {
  /** The name of the format, which every message begins with. */
  label: string;
  maxEntries: number;
  maxEntryBytes: number;
  /** For all files that are read together. */
  maxTotalBytes: number;
}

/** The text files of a document that is a ZIP archive. */
export interface Archive {
  /** In the archive's order, without folders. */
  names: readonly string[];
  /**
   * The file of this name, or else the first whose name differs only in letter case; null when there is none. Await
   * each before the next, because they share a limit.
   */
  read(name: string): Promise<string | null>;
}

export async function openArchive(bytes: Buffer, limits: ArchiveLimits): Promise<Archive> {
  const { label, maxEntries, maxEntryBytes, maxTotalBytes } = limits;
  assertZipEntryCountWithinLimit(bytes, maxEntries, label);
  const entries = await listZipEntries(bytes, maxEntries).catch((cause) => {
    throw new Error(`${label} 文件已损坏，或不是有效的压缩包`, { cause });
  });
  if (!entries) throw tooManyEntries(limits);

  const files = entries.filter(({ isFolder }) => !isFolder);
  let remainingTotalBytes = maxTotalBytes;
  return {
    names: files.map(({ name }) => name),
    async read(name) {
      const folded = name.toLowerCase();
      const entry =
        files.find((file) => file.name === name) ?? files.find((file) => file.name.toLowerCase() === folded);
      if (!entry) return null;
      const budget = { maxEntryBytes, remainingTotalBytes, label };
      const content = await readZipEntryWithBudget(entry, budget).catch((error: Error) => {
        if (error.message.startsWith(label)) throw error;
        throw new Error(`${label} 内部文件已损坏或已加密，无法解压: ${entry.name}`, { cause: error });
      });
      remainingTotalBytes -= content.length;
      return new TextDecoder().decode(content);
    },
  };
}

/** Checks what the end of an archive says about it. What is no archive passes; opening it will fail. */
export function assertZipEntryCountWithinLimit(bytes: Buffer, maxEntries: number, label: string): void {
  const end = findEnd(bytes);
  if (end < 0) return;
  const count = Math.max(bytes.readUInt16LE(end + 8), bytes.readUInt16LE(end + 10));
  const directoryBytes = bytes.readUInt32LE(end + 12);
  if (directoryBytes !== 0xffffffff) assertDirectorySize(directoryBytes, label);
  if (count !== 0xffff) {
    if (count > maxEntries) throw tooManyEntries({ label, maxEntries });
    return;
  }
  // The real numbers stand in another record, which a locator right before this one points to.
  const locator = end - 20;
  const large =
    locator >= 0 && bytes.readUInt32LE(locator) === 0x07064b50 ? Number(bytes.readBigUInt64LE(locator + 8)) : Infinity;
  if (large > bytes.length - 56 || bytes.readUInt32LE(large) !== 0x06064b50) {
    throw tooManyEntries({ label, maxEntries });
  }
  assertDirectorySize(Number(bytes.readBigUInt64LE(large + 40)), label);
  if (Number(bytes.readBigUInt64LE(large + 32)) > maxEntries) throw tooManyEntries({ label, maxEntries });
}

function findEnd(bytes: Buffer): number {
  const last = bytes.length - END_BYTES;
  for (let at = last; at >= Math.max(0, last - MAX_COMMENT_BYTES); at--) {
    if (bytes.readUInt32LE(at) === 0x06054b50 && at + END_BYTES + bytes.readUInt16LE(at + 20) === bytes.length)
      return at;
  }
  return -1;
}

function assertDirectorySize(size: number, label: string): void {
  if (size > MAX_ZIP_CENTRAL_DIR_BYTES) throw new Error(`${label} 中央目录元数据过大，已拒绝解析`);
}

const tooManyEntries = ({ label, maxEntries }: Pick<ArchiveLimits, 'label' | 'maxEntries'>) =>
  new Error(`${label} 内部条目数超过上限（>${maxEntries}）`);
