import { isSameOrBelow } from '#shared/renames';
import { newestOnly } from '../bridge';
import { closeTabs, openWorkspaceTab } from '../dock-tabs';
import { isTextCovered, usePanelStore } from '../panel-store';
import { sameWorkspace } from './belonging';
import type { BufferActions } from './buffers';
import type { Beside, GetState, SetState, WorkspaceFields } from './types';

export const NOTHING_BESIDE: Beside = { dialog: null, dock: null, comparison: null };

/** The same places with other documents, as `change` says. */
export const changeBeside = (
  { dialog, dock, comparison }: Beside,
  change: (relPath: string | null) => string | null,
): Beside => ({ dialog: change(dialog), dock: change(dock), comparison: change(comparison) });

/** The changes of the store that take some documents away, wherever the window shows them. */
export function withoutDocuments(state: WorkspaceFields, isGone: (relPath: string) => boolean) {
  const unlessGone = (path: string | null) => (path && isGone(path) ? null : path);
  return {
    openFiles: Object.fromEntries(Object.entries(state.openFiles).filter(([path]) => !isGone(path))),
    activeRelPath: unlessGone(state.activeRelPath),
    beside: changeBeside(state.beside, unlessGone),
  };
}

/** Closes a document, or all those in a folder. */
export function closeDocuments(set: SetState, relPath: string): void {
  set((state) => withoutDocuments(state, (path) => isSameOrBelow(path, relPath)));
  closeTabs(relPath);
}

/** By then, a menu or dialog that was closed has given the focus back. */
const FOCUS_BACK_MS = 150;

export interface ViewActions {
  /** Shows a document besides the tabs, or closes what is shown in that place. */
  showBeside(place: keyof Beside, relPath: string | null): Promise<void>;
  jumpToDocumentLocation(relPath: string, target: { snippet?: string; line?: number }): Promise<void>;
  /** Returns the keyboard to the visible document, with the caret where it was. */
  focusActiveDocument(): void;
}

export function createViewActions(set: SetState, get: GetState<BufferActions>): ViewActions {
  const newest = newestOnly();

  return {
    async showBeside(place, relPath) {
      const isNewest = newest(place);
      const isHere = sameWorkspace(get);
      // Loaded first, so that no place is empty for a moment.
      if (relPath && !get().openFiles[relPath]) await get().openFile(relPath, false, { activate: false });
      if (isNewest() && isHere()) set(({ beside }) => ({ beside: { ...beside, [place]: relPath } }));
    },

    async jumpToDocumentLocation(relPath, target) {
      const opening = openWorkspaceTab(relPath);
      await Promise.race([opening, new Promise((resolve) => setTimeout(resolve, FOCUS_BACK_MS))]);
      // From the shelf, nobody sees the former text for a moment. Whoever turns to the shelf from now on stays there.
      set({ viewMode: 'workbench' });
      const before = document.activeElement;
      await opening;
      const now = document.activeElement;
      // A text that lies in the cloud takes its time, and the writer may type elsewhere by now, as in the search.
      const isTyping = now !== before && now?.matches('input, textarea');
      if (!isTyping) set({ pendingEditorJump: { relPath, ...target } });
    },

    focusActiveDocument() {
      const { activeRelPath, pendingEditorJump: jump, viewMode } = get();
      const isInView = viewMode === 'workbench' && !isTextCovered(usePanelStore.getState());
      if (!activeRelPath || !isInView) return;
      // Another document that was in front for a moment may still wait for the focus, or one that could not be opened.
      if (jump?.relPath !== activeRelPath) set({ pendingEditorJump: { relPath: activeRelPath } });
    },
  };
}
