import { create } from 'zustand';
import { AGENTS_FILENAME, BOOK_CONFIG_DIR, MANUSCRIPT_DIR_NAME } from '#shared/book-folder';
import type { WorkspaceSnapshot, WorkspaceTreeNode } from '#shared/records/workspace';
import { registerWorkspaceTabOpener } from './dock-tabs';
import { showError } from './overlay-store';
import { usePanelStore } from './panel-store';
import { type BufferActions, createBufferActions, saveUntilClean } from './workspace/buffers';
import { createEntryActions, type EntryActions } from './workspace/entries';
import { createOpeningActions, type OpeningActions } from './workspace/opening';
import { createSessionActions, type SessionActions } from './workspace/session';
import type { WorkspaceFields } from './workspace/types';
import { createUnsavedWorkActions, type UnsavedWorkActions } from './workspace/unsaved';
import { createViewActions, NOTHING_BESIDE, type ViewActions } from './workspace/views';
import { createWorkspaceActions, type WorkspaceActions } from './workspace/workspace-actions';
import { samePathHere } from './workspace-path';

export { getWorkspaceEpoch } from './workspace/belonging';
export { onBookChanged, tellBookChanged, unsavedBuffers, waitingRefusals } from './workspace/buffers';
export {
  activeBook,
  bookChapters,
  bookDocuments,
  bookTree,
  flattenWorkspaceFiles,
  resolveBookIdForRelPath,
} from './workspace/tree';

export type WorkspaceState = WorkspaceFields &
  BufferActions &
  WorkspaceActions &
  ViewActions &
  EntryActions &
  SessionActions &
  UnsavedWorkActions &
  OpeningActions;

/**
 * The workspace, its books and their open documents. It uses the stores of the panels around them and of what lies over
 * them; those know nothing of it.
 */
export const useWorkspaceStore = create<WorkspaceState>()((set, get) => ({
  viewMode: 'home',
  bookshelfCatalog: null,
  bookshelfLoading: false,
  openBookTabs: [],
  snapshot: null,
  activeBookId: null,
  openFiles: {},
  activeRelPath: null,
  beside: NOTHING_BESIDE,
  pendingEditorJump: null,
  viewStates: {},
  recoverableDrafts: [],
  restoringSession: false,
  searchQuery: '',
  searchResults: [],
  searchLoading: false,
  searchOnlyActiveBook: false,
  ...createBufferActions(set, get),
  ...createWorkspaceActions(set, get),
  ...createViewActions(set, get),
  ...createEntryActions(set, get),
  ...createSessionActions(set, get),
  ...createUnsavedWorkActions(set, get),
  ...createOpeningActions(set, get),
}));

/**
 * The book in view, when it has no manuscript: the back end takes its folder for one that holds books. It may be one,
 * as that of a trilogy.
 */
function bookWithoutManuscript({ viewMode, snapshot, openBookTabs }: WorkspaceFields) {
  if (viewMode === 'home' || snapshot?.mode !== 'vault') return;
  const book = openBookTabs.find(({ bookRoot }) => samePathHere(bookRoot, snapshot.workspaceRoot));
  return book && !holdsBooks(snapshot) ? book : undefined;
}

const has = (tree: readonly WorkspaceTreeNode[], name: string) => tree.some((node) => node.name === name);
const holdsBooks = ({ tree }: WorkspaceSnapshot) =>
  tree.some((node) => node.kind === 'folder' && has(node.children, MANUSCRIPT_DIR_NAME));

// The writer may also rename the manuscript, and another program may take it away for a moment.
useWorkspaceStore.subscribe((state, before) => {
  const book = bookWithoutManuscript(state);
  if (book === bookWithoutManuscript(before)) return;
  showError(
    book
      ? `《${book.title}》里没有「正文」文件夹，还不能当作一部作品来写。请用文件管理器在它的文件夹里新建「正文」，把各章的 .md 文件和各卷的文件夹都移进去`
      : null,
  );
});

// An agent tool may write its AGENTS.md beside the books of the open library, which makes one book of them all.
useWorkspaceStore.subscribe(({ snapshot, activeRelPath, setActiveRelPath }, { snapshot: before }) => {
  if (!snapshot || !before || snapshot.mode === before.mode || snapshot.workspaceRoot !== before.workspaceRoot) return;
  // With a manuscript it is a book, which may hold an old draft of itself.
  if (!holdsBooks(snapshot) || has(snapshot.tree, MANUSCRIPT_DIR_NAME)) return;
  const mark = has(snapshot.tree, AGENTS_FILENAME) ? AGENTS_FILENAME : BOOK_CONFIG_DIR;
  const reason = `「${snapshot.workspaceName}」里有「${mark}」，因此被当成了一部作品，其中的书不能分开写`;
  showError(snapshot.mode === 'vault' ? null : `${reason}。把「${mark}」移到别处，它们就回来了`);
  setActiveRelPath(activeRelPath);
});

/** True when all that was typed in the document is on the disk, also what a save under way leaves out. */
export const saveWholeDocument = (relPath: string) => saveUntilClean(useWorkspaceStore.getState, relPath);

registerWorkspaceTabOpener({
  uncover() {
    const { beside, showBeside } = useWorkspaceStore.getState();
    const { bottomDrawerOpen, bottomDrawerMaximized } = usePanelStore.getState();
    if (beside.dialog) void showBeside('dialog', null);
    if (bottomDrawerOpen && bottomDrawerMaximized) {
      usePanelStore.setState({ bottomDrawerOpen: false, bottomDrawerMaximized: false });
    }
  },
  prepare: (relPath, options) => useWorkspaceStore.getState().openFile(relPath, false, options),
  isWanted: (relPath) => relPath in useWorkspaceStore.getState().openFiles,
});
