import { MANUSCRIPT_DIR_NAME } from '#shared/book-folder';
import type { WorkspaceSnapshot, WorkspaceTreeFile, WorkspaceTreeNode } from '#shared/records/workspace';
import { isSameOrBelow } from '#shared/renames';
import { toWorkspaceRelPath } from '../workspace-path';
import type { WorkspaceFields } from './types';

/** The book that a document belongs to; null for one at the top of a vault. */
export function resolveBookIdForRelPath(snapshot: WorkspaceSnapshot | null, relPath: string): string | null {
  if (!snapshot) return null;
  if (snapshot.mode === 'single-book') return snapshot.books[0]?.id ?? '.';
  const folder = relPath.split('/')[0];
  return snapshot.books.find((book) => book.id === folder)?.id ?? null;
}

/** The current book while the workspace has it, else its first. */
export const activeBook = ({ snapshot, activeBookId }: Pick<WorkspaceFields, 'snapshot' | 'activeBookId'>) =>
  snapshot?.books.find((book) => book.id === activeBookId) ?? snapshot?.books[0] ?? null;

export const pickInitialBookId = (snapshot: WorkspaceSnapshot | null, current: string | null): string | null =>
  activeBook({ snapshot, activeBookId: current })?.id ?? null;

/** All documents, in the order of the tree. */
export const flattenWorkspaceFiles = (nodes: readonly WorkspaceTreeNode[]): WorkspaceTreeFile[] =>
  nodes.flatMap((node) => (node.kind === 'file' ? [node] : flattenWorkspaceFiles(node.children)));

/** What the workspace holds of a book: all of it, unless it is one of a vault. */
export function bookTree({ mode, tree }: WorkspaceSnapshot, bookId: string): readonly WorkspaceTreeNode[] {
  if (mode === 'single-book') return tree;
  const folder = tree.find((node) => node.id === bookId);
  return folder?.kind === 'folder' ? folder.children : [];
}

/** The Markdown documents of a book, in the order of the tree. */
export const bookDocuments = (snapshot: WorkspaceSnapshot, bookId: string): WorkspaceTreeFile[] =>
  flattenWorkspaceFiles(bookTree(snapshot, bookId)).filter(({ extension }) => extension === '.md');

export function bookChapters(snapshot: WorkspaceSnapshot, bookId: string): WorkspaceTreeFile[] {
  const manuscript = toWorkspaceRelPath({ id: bookId }, snapshot.mode, MANUSCRIPT_DIR_NAME);
  return bookDocuments(snapshot, bookId).filter(({ relPath }) => isSameOrBelow(relPath, manuscript));
}

/** What to show first of a book: a chapter, else any of its notes. */
export function findFirstChapterRelPath(snapshot: WorkspaceSnapshot | null, bookId: string): string | null {
  if (!snapshot) return null;
  const first = bookChapters(snapshot, bookId)[0] ?? bookDocuments(snapshot, bookId)[0];
  return first?.relPath ?? null;
}
