import { existsSync } from 'node:fs';
import { basename, join } from 'node:path';

/**
 * In a vault, the prompt names the open document and quoted passages with the book's folder before them, and so models
 * do. A folder with the book's own name may also lie in the book.
 */
export function pathInBook(bookRoot: string, path: string, openDocumentPath = ''): string {
  const folder = `${basename(bookRoot)}/`;
  const isAround = openDocumentPath.startsWith(folder) || !existsSync(join(bookRoot, folder));
  return isAround && path.startsWith(folder) ? path.slice(folder.length) : path;
}
