import { create } from 'zustand';
import { registerWorkspaceTabOpener } from './dock-tabs';
import { usePanelStore } from './panel-store';
import { type BufferActions, createBufferActions, saveUntilClean } from './workspace/buffers';
import { createEntryActions, type EntryActions } from './workspace/entries';
import { createOpeningActions, type OpeningActions } from './workspace/opening';
import { createSessionActions, type SessionActions } from './workspace/session';
import type { WorkspaceFields } from './workspace/types';
import { createUnsavedWorkActions, type UnsavedWorkActions } from './workspace/unsaved';
import { createViewActions, NOTHING_BESIDE, type ViewActions } from './workspace/views';
import { createWorkspaceActions, type WorkspaceActions } from './workspace/workspace-actions';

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
