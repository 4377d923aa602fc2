import { MANUSCRIPT_DIR_NAME } from '#shared/book-folder';
import type { WorkspaceSnapshot, WorkspaceTreeFile, WorkspaceTreeNode } from '#shared/records/workspace';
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

/** What to show first of a book: a chapter, else any of its notes. */
export function findFirstChapterRelPath(snapshot: WorkspaceSnapshot | null, bookId: string): string | null {
  if (!snapshot) return null;
  const prefix = snapshot.mode === 'single-book' || bookId === '.' ? '' : `${bookId}/`;
  const notes = flattenWorkspaceFiles(snapshot.tree).filter(
    (file) => file.extension.toLowerCase() === '.md' && file.relPath.startsWith(prefix),
  );
  const chapter = notes.find((file) => file.relPath.startsWith(`${prefix}${MANUSCRIPT_DIR_NAME}/`));
  return (chapter ?? notes[0])?.relPath ?? null;
}
