import { basename } from 'node:path';

/** In a vault, the prompt names the open document with the book's folder before it, and so models do. */
export function pathInBook(bookRoot: string, path: string, openDocumentPath?: string): string {
  const folder = `${basename(bookRoot)}/`;
  return openDocumentPath?.startsWith(folder) && path.startsWith(folder) ? path.slice(folder.length) : path;
}
