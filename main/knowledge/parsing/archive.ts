import { listZipEntries } from '../../files';
import { decodeBufferSmart } from './decode';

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

/** The label of the limits is the name of the format, which every message begins with. */
export async function openArchive(bytes: Buffer, limits: Parameters<typeof listZipEntries>[1]): Promise<Archive> {
  const { label, maxEntries } = limits;
  const refuse = (reason: string) => (cause: Error) => {
    throw cause.message.startsWith(label) ? cause : new Error(label + reason, { cause });
  };
  const entries = await listZipEntries(bytes, limits).catch(refuse(' 文件已损坏，或不是有效的压缩包'));
  if (!entries) throw new Error(`${label} 内部条目数超过上限（>${maxEntries}）`);
  const files = entries.filter(({ isFolder }) => !isFolder);
  return {
    names: files.map(({ name }) => name),
    async read(wanted) {
      const folded = wanted.toLowerCase();
      const file = files.find(({ name }) => name === wanted) ?? files.find(({ name }) => name.toLowerCase() === folded);
      const content = await file?.read().catch(refuse(` 内部文件已损坏或已加密，无法解压: ${file.name}`));
      return content ? decodeBufferSmart(content) : null;
    },
  };
}
