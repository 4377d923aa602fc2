/*
 * Registers the requests that a page can make about the reference shelf. Listing, searching and
 * reading are handed to `referenceShelf`, while importing and deleting go through `works`. File
 * paths arrive in two ways: those from the system dialog are used as picked, those named by the
 * page pass `assertImportable` first. An external database is attached only through the dialog; a
 * page can only detach it, by sending null.
 */
import { lstatSync } from 'node:fs';
import { basename, extname, resolve } from 'node:path';
import type { DesktopHost } from '#host';
import type { ReferenceWork } from '#shared/records/reference';
import { messageOf, SandboxError } from '../errors';
import type { IpcRegistry } from '../ipc';
import { MAX_REFERENCE_FILE_BYTES } from '../sources';
import type { Library } from './library';

const ALLOWED_REFERENCE_EXTS = ['.txt', '.epub', '.md'];

/** Handles requests about the reference shelf. Only the main window may change what is on it. */
export function registerReferenceIpcHandlers(
  ipc: IpcRegistry,
  { host, works, referenceShelf }: Pick<Library, 'works' | 'referenceShelf'> & { host: Pick<DesktopHost, 'dialogs'> },
): void {
  /** Of several works that were chosen together, the writer must know which one cannot be read. */
  const importWork = (path: string) =>
    works.importFile(path).catch((error: NodeJS.ErrnoException) => {
      // Node's file errors carry both a `code` and a `syscall`, for example ENOENT from `open`,
      // and get the file name put before their message. An error with a code alone is passed on as
      // it is, so that its code survives.
      const isOfShelf = error.code && !error.syscall;
      if (isOfShelf) throw error;
      throw new Error(`${basename(path)}：${messageOf(error)}`, { cause: error });
    });

  ipc.register({
    'reference:listOverview': () => referenceShelf.listOverview(),
    'reference:importDialog': async (_, { window }) => {
      const filters = [{ name: '参考书籍文件', extensions: ['txt', 'epub', 'md'] }];
      const title = '导入本地参考书籍（TXT / EPUB / Markdown）';
      const paths = await host.dialogs.pickFiles({ title, filters, multiple: true }, window);
      const imported: ReferenceWork[] = [];
      // One after the other, in the order of the dialog. The first failure rejects the whole
      // request, but the works before it have been imported by then.
      for (const path of paths) imported.push(await importWork(path));
      return { canceled: paths.length === 0, imported, overview: await referenceShelf.listOverview() };
    },
    'reference:importFile': (path) => importWork(assertImportable(path)),
    'reference:deleteWork': async (workId) => {
      await works.deleteWork(String(workId));
      return referenceShelf.listOverview();
    },
    'reference:search': (request) => referenceShelf.search(request ?? {}),
    'reference:readRange': (request) => referenceShelf.readRange(request ?? {}),
    'reference:setExternalDb': (path) => {
      if (path === null) return referenceShelf.setExternalDbPath(null);
      throw new SandboxError('FORBIDDEN_DIRECT_PATH', '禁止直接传入外部数据库路径，请通过系统文件选择对话框挂载');
    },
    'reference:pickExternalDb': async (_, { window }) => {
      const filters = [{ name: 'SQLite 参考库', extensions: ['sqlite', 'db', 'sqlite3'] }];
      const title = '挂载外部只读参考库（reference-v2.sqlite）';
      const [path] = await host.dialogs.pickFiles({ title, filters }, window);
      // Leaving the dialog without a choice returns before anything is set, so a database attached
      // earlier stays attached.
      if (!path) return { canceled: true, overview: await referenceShelf.listOverview() };
      return { canceled: false, overview: await referenceShelf.setExternalDbPath(path) };
    },
  });
}

/** The absolute path of a file that a page has named. */
function assertImportable(filePath: unknown): string {
  if (typeof filePath !== 'string' || !filePath.trim() || filePath.includes('\0')) {
    throw new SandboxError('INVALID_PATH', '参考书文件路径无效');
  }
  const path = resolve(filePath.trim());
  // Only the last extension counts, in lower case: `Book.TXT` passes, `book.txt.zip` does not.
  if (!ALLOWED_REFERENCE_EXTS.includes(extname(path).toLowerCase())) {
    throw new SandboxError('INVALID_EXTENSION', '仅支持导入 .txt / .epub / .md 参考书籍');
  }
  // `lstatSync` does not follow a symbolic link, so a link fails the next test even if it points
  // to a regular file. A path that does not exist throws here.
  const found = lstatSync(path);
  if (!found.isFile()) throw new SandboxError('INVALID_PATH', '仅支持导入常规本地文件（禁止符号链接）');
  if (found.size > MAX_REFERENCE_FILE_BYTES) throw new SandboxError('FILE_TOO_LARGE', '参考书文件大小超过 64MB 上限');
  return path;
}
