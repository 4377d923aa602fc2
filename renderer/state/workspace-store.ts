import { create } from 'zustand';
import { registerWorkspaceTabOpener } from './dock-tabs';
import { lastTheme } from './page-theme';
import { createBookTabActions, createBookTabTransitions } from './workspace/book-tabs';
import { createBufferActions, saveUntilClean } from './workspace/buffers';
import { createEntryActions } from './workspace/entries';
import { createSessionActions } from './workspace/session';
import { createTransitions } from './workspace/transitions';
import type { WorkspaceFields, WorkspaceState } from './workspace/types';
import { createWorkspaceUiActions } from './workspace/ui';
import { createUnsavedWorkActions } from './workspace/unsaved';
import { createWorkspaceActions } from './workspace/workspace-actions';

export { getWorkspaceEpoch } from './workspace/belonging';
export { onBookChanged, tellBookChanged } from './workspace/buffers';
export {
  activeBook,
  bookChapters,
  bookDocuments,
  bookTree,
  flattenWorkspaceFiles,
  resolveBookIdForRelPath,
} from './workspace/tree';
export type * from './workspace/types';
export { areTextsInView } from './workspace/ui';
export { promptIfUnsaved, unsavedPrompt } from './workspace/unsaved';

const INITIAL: WorkspaceFields = {
  viewMode: 'home',
  rightRailTab: 'assistant',
  dockedDocRelPath: null,
  entityModalRelPath: null,
  compareRelPath: null,
  bookshelfCatalog: null,
  bookshelfLoading: false,
  openBookTabs: [],
  pendingEditorJump: null,
  theme: lastTheme(),
  settings: null,
  snapshot: null,
  activeBookId: null,
  bookLocked: false,
  openFiles: {},
  activeRelPath: null,
  sidebarTab: 'files',
  leftSidebarOpen: true,
  leftSidebarWanted: false,
  leftSidebarWidth: 268,
  rightSidebarOpen: true,
  rightSidebarWidth: 336,
  bottomDrawerOpen: false,
  bottomDrawerHeight: 320,
  bottomDrawerMaximized: false,
  focusMode: false,
  commandPaletteOpen: false,
  exportModalOpen: false,
  evidenceReaderTarget: null,
  kbReaderTarget: null,
  searchQuery: '',
  searchResults: [],
  searchLoading: false,
  searchOnlyActiveBook: false,
  statusMessage: null,
  errorMessage: null,
  promptDialog: null,
  unsavedModal: null,
  recoverableDrafts: [],
  viewStates: {},
  restoringSession: false,
  quittingLocked: false,
  createDocModal: null,
  lastCreatedBookId: null,
};

/** The workspace, its open documents and the state of the window around them. */
export const useWorkspaceStore = create<WorkspaceState>()((set, get) => {
  const workspace = createTransitions(set, get);
  const transitions = { ...workspace, ...createBookTabTransitions(set, get, workspace) };
  return {
    ...INITIAL,
    ...createWorkspaceActions(set, get, workspace),
    ...createBufferActions(set, get),
    ...createUnsavedWorkActions(set, get, transitions),
    ...createSessionActions(set, get, transitions),
    ...createBookTabActions(set, get, transitions),
    ...createEntryActions(set, get),
    ...createWorkspaceUiActions(set, get),
  };
});

/** True when all that was typed in the document is on the disk, also what a save under way leaves out. */
export const saveWholeDocument = (relPath: string) => saveUntilClean(useWorkspaceStore.getState, relPath);

registerWorkspaceTabOpener({
  uncover() {
    const { bottomDrawerOpen, bottomDrawerMaximized, entityModalRelPath, closeEntityDocModal } =
      useWorkspaceStore.getState();
    if (entityModalRelPath) closeEntityDocModal();
    if (bottomDrawerOpen && bottomDrawerMaximized) {
      useWorkspaceStore.setState({ bottomDrawerOpen: false, bottomDrawerMaximized: false });
    }
  },
  prepare: (relPath) => useWorkspaceStore.getState().openFile(relPath),
  isWanted: (relPath) => relPath in useWorkspaceStore.getState().openFiles,
});
