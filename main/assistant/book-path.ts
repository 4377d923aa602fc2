import { existsSync } from 'node:fs';
import { basename, join } from 'node:path';
import { SandboxError } from '../errors';

/**
 * In a vault, the prompt names the open document and quoted passages with the book's folder before them, and so models
 * do. A folder with the book's own name may also lie in the book.
 */
export function pathInBook(bookRoot: string, path: string, openDocumentPath = ''): string {
  // So the prompt names what belongs to another book.
  if (/^《.+》/.test(path) && !existsSync(join(bookRoot, path)))
    throw new SandboxError('FORBIDDEN_PATH', `${path} 不在本书中。另一本书只能看到已附上的部分；本书的路径不带书名`);
  const folder = `${basename(bookRoot)}/`;
  const isAround = openDocumentPath.startsWith(folder) || !existsSync(join(bookRoot, folder));
  return isAround && path.startsWith(folder) ? path.slice(folder.length) : path;
}
