import { create } from 'zustand';
import { registerWorkspaceTabOpener } from './dock-tabs';
import { usePanelStore } from './panel-store';
import { createBookTabActions } from './workspace/book-tabs';
import { createBufferActions, saveUntilClean } from './workspace/buffers';
import { createEntryActions } from './workspace/entries';
import { createSessionActions } from './workspace/session';
import { createTransitions } from './workspace/transitions';
import type { WorkspaceState } from './workspace/types';
import { createUnsavedWorkActions } from './workspace/unsaved';
import { createViewActions, NOTHING_BESIDE } from './workspace/views';
import { createWorkspaceActions } from './workspace/workspace-actions';

export { getWorkspaceEpoch } from './workspace/belonging';
export { onBookChanged, tellBookChanged, unsavedBuffers } from './workspace/buffers';
export {
  activeBook,
  bookChapters,
  bookDocuments,
  bookTree,
  flattenWorkspaceFiles,
  resolveBookIdForRelPath,
} from './workspace/tree';
export type * from './workspace/types';

/**
 * The workspace, its books and their open documents. It uses the stores of the panels around them and of what lies over
 * them; those know nothing of it.
 */
export const useWorkspaceStore = create<WorkspaceState>()((set, get) => {
  const transitions = createTransitions(set, get);
  return {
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
    ...createWorkspaceActions(set, get, transitions),
    ...createBufferActions(set, get),
    ...createUnsavedWorkActions(set, get),
    ...createSessionActions(set, get),
    ...createBookTabActions(set, get, transitions),
    ...createEntryActions(set, get),
    ...createViewActions(set, get),
  };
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
  prepare: (relPath) => useWorkspaceStore.getState().openFile(relPath),
  isWanted: (relPath) => relPath in useWorkspaceStore.getState().openFiles,
});
