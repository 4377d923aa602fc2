import type { IpcResult } from '#shared/ipc';
import type { WorkspaceSnapshot } from '#shared/records/workspace';
import { answered, newestOnly } from '../bridge';
import { clearPendingDockOpens } from '../tab-bridge';
import { samePathHere } from '../workspace-path';
import { bumpWorkspaceEpoch, sameWorkspace } from './belonging';
import { saveUntilClean, unsavedBuffers } from './buffers';
import type { GetState, SetState } from './slice';
import { enqueueRendererTransition, setCommitting, takeHeldEdits } from './transition-queue';
import { pickInitialBookId, resolveBookIdForRelPath } from './tree';
import type { UnsavedFile, WorkspaceActions } from './types';
import { buildUnsavedFilesList, promptIfUnsaved } from './unsaved';

/** What every opened or closed workspace starts from. */
const createEmptyBuffersReset = () => ({
  bookLocked: false,
  openFiles: {},
  activeRelPath: null,
  dockedDocRelPath: null,
  entityModalRelPath: null,
  compareRelPath: null,
  pendingEditorJump: null,
  recoverableDrafts: [],
  viewStates: {},
  searchResults: [],
});

/** The transitions themselves. They ask the writer nothing; whoever calls them has. */
export interface WorkspaceTransitions {
  /** `onUnsavedAbort` gets the documents that are still unsaved; nothing is opened then. */
  openWorkspace(targetPath: string, onUnsavedAbort?: (files: UnsavedFile[]) => void): Promise<boolean>;
  createDemoVault(): Promise<boolean>;
  closeWorkspace(): Promise<boolean>;
  /** Saves what autosave may save and answers what is still unsaved. */
  flushDirtyIfAutoSaveEnabled(): Promise<UnsavedFile[]>;
}

export function createTransitions(set: SetState, get: GetState): WorkspaceTransitions {
  /** The root that the back end has open; another than the shown one after a transition that gave up half-way. */
  let backEndRoot: string | null | undefined;

  function transition(commit: (isStale: () => boolean) => Promise<boolean>): Promise<boolean> {
    return enqueueRendererTransition(async (isStale) => {
      if (!globalThis.novelApi || isStale()) return false;
      backEndRoot ??= get().snapshot?.workspaceRoot ?? null;
      setCommitting(true);
      try {
        const done = await commit(isStale);
        if (!done && !isStale()) await returnToShownWorkspace();
        return done;
      } finally {
        setCommitting(false);
        backEndRoot = isStale() ? backEndRoot : undefined;
        for (const [relPath, content] of takeHeldEdits()) get().updateFileContent(relPath, content);
      }
    });
  }

  async function returnToShownWorkspace(): Promise<void> {
    const shown = get().snapshot?.workspaceRoot ?? null;
    if (backEndRoot === shown) return;
    await answered<unknown>(shown ? novelApi!.workspace.open(shown) : novelApi!.workspace.close());
    backEndRoot = shown;
  }

  /**
   * Takes the back end to another workspace. What was typed while it went there can only be kept
   * from the workspace it belongs to: it goes back, leaves those words as drafts and goes again.
   */
  async function leaveShown<T extends WorkspaceSnapshot | null>(
    isStale: () => boolean,
    leave: () => Promise<IpcResult<T>>,
  ): Promise<IpcResult<WorkspaceSnapshot | null>> {
    let answer: IpcResult<WorkspaceSnapshot | null> = await answered(leave());
    while (answer.ok) {
      const root = answer.data?.workspaceRoot ?? null;
      backEndRoot = root;
      if (isStale()) break;
      const typed = takeHeldEdits().filter(([relPath, content]) => get().openFiles[relPath]?.content !== content);
      if (typed.length === 0) break;
      await returnToShownWorkspace();
      for (const [relPath, content] of typed) await keepAsDraft(relPath, content);
      answer = await answered<WorkspaceSnapshot | null>(
        root ? novelApi!.workspace.open(root) : novelApi!.workspace.close(),
      );
    }
    return answer;
  }

  async function keepAsDraft(relPath: string, content: string): Promise<void> {
    const buffer = get().openFiles[relPath];
    if (!buffer) return;
    const dirty = content !== buffer.savedContent;
    set(({ openFiles }) => ({ openFiles: { ...openFiles, [relPath]: { ...buffer, content, dirty } } }));
    const workspaceRoot = get().snapshot?.workspaceRoot;
    const draft = { workspaceRoot, relPath, content, baseContentHash: buffer.contentHash };
    if (dirty) await answered(novelApi!.drafts.save(draft));
  }

  async function applyOpenedSnapshot(snapshot: WorkspaceSnapshot | null, status: string, isStale: () => boolean) {
    if (isStale()) return false;
    bumpWorkspaceEpoch();
    const settings = await answered(novelApi!.workspace.getSettings());
    if (isStale()) return false;
    set({
      ...createEmptyBuffersReset(),
      snapshot,
      activeBookId: pickInitialBookId(snapshot, null),
      settings: settings.ok ? settings.data : get().settings,
      errorMessage: null,
      ...(snapshot ? { viewMode: 'workbench' as const } : {}),
    });
    // From here on the new workspace is shown, and its documents take edits at once.
    setCommitting(false);
    if (snapshot) {
      get().flashStatus(`${status}：${snapshot.workspaceName}`);
      await get().restoreSessionAndDrafts(snapshot);
    }
    return true;
  }

  async function flushDirtyIfAutoSaveEnabled(): Promise<UnsavedFile[]> {
    if (get().settings?.autoSaveEnabled !== false) {
      for (const { relPath } of unsavedBuffers(get().openFiles)) await saveUntilClean(get, relPath);
    }
    return buildUnsavedFilesList(get());
  }

  const failed = (errorMessage: string) => {
    set({ errorMessage });
    return false;
  };

  return {
    flushDirtyIfAutoSaveEnabled,

    openWorkspace: (targetPath, onUnsavedAbort) =>
      transition(async (isStale) => {
        await get().saveWorkspaceSessionNow();
        if (isStale()) return false;
        if (onUnsavedAbort) {
          const remaining = await flushDirtyIfAutoSaveEnabled();
          if (isStale()) return false;
          if (remaining.length > 0) {
            onUnsavedAbort(remaining);
            return false;
          }
        }
        const answer = await leaveShown(isStale, () => novelApi!.workspace.open(targetPath));
        if (isStale()) return false;
        return answer.ok ? applyOpenedSnapshot(answer.data, '已打开工作区', isStale) : failed(answer.error);
      }),

    createDemoVault: () =>
      transition(async (isStale) => {
        await get().saveWorkspaceSessionNow();
        if (isStale()) return false;
        let canceled = false;
        const answer = await leaveShown(isStale, async () => {
          const created = await novelApi!.workspace.createDemoVault();
          canceled = created.ok && created.data === null;
          return canceled ? { ok: true as const, data: get().snapshot } : created;
        });
        if (canceled || isStale()) return false;
        if (!answer.ok) return failed(answer.error);
        const done = await applyOpenedSnapshot(answer.data, '已创建示例书库', isStale);
        void get().loadBookshelfCatalog();
        return done;
      }),

    closeWorkspace: () =>
      transition(async (isStale) => {
        await get().saveWorkspaceSessionNow();
        if (isStale()) return false;
        const answer = await leaveShown(isStale, () => novelApi!.workspace.close());
        if (isStale()) return false;
        if (!answer.ok) return failed(answer.error);
        bumpWorkspaceEpoch();
        set({ ...createEmptyBuffersReset(), snapshot: null, activeBookId: null, rightRailTab: 'assistant' });
        return true;
      }),
  };
}

export function createWorkspaceActions(
  set: SetState,
  get: GetState,
  transitions: WorkspaceTransitions,
): WorkspaceActions {
  const newestCatalog = newestOnly();

  return {
    async init({ attachCurrentWorkspace = false } = {}) {
      if (!globalThis.novelApi) return set({ initialized: true, viewMode: 'home' });
      // The first thing that the main window shows waits for nothing else.
      const shelf = attachCurrentWorkspace ? null : get().loadBookshelfCatalog();
      const settings = await answered(novelApi!.workspace.getSettings());
      if (settings.ok) set({ settings: settings.data, theme: settings.data.theme });
      if (attachCurrentWorkspace) {
        const answer = await answered(novelApi!.workspace.open());
        if (answer.ok && answer.data) {
          const activeBookId = pickInitialBookId(answer.data, get().activeBookId);
          return set({ snapshot: answer.data, activeBookId, viewMode: 'workbench', initialized: true });
        }
      }
      // Before the last words are counted: by then a book may be open.
      set({ viewMode: 'home', initialized: true });
      await (shelf ?? get().loadBookshelfCatalog());
    },

    async loadBookshelfCatalog() {
      if (!globalThis.novelApi) return;
      const isNewest = newestCatalog();
      set({ bookshelfLoading: true });
      let answer = await answered(novelApi!.bookshelf.list({ quick: true }));
      if (answer.ok && answer.data.books.some(({ counting }) => counting)) {
        if (!isNewest()) return;
        set({ bookshelfCatalog: answer.data });
        answer = await answered(novelApi!.bookshelf.list());
      }
      if (!isNewest()) return;
      set({
        bookshelfLoading: false,
        ...(answer.ok ? { bookshelfCatalog: answer.data } : { errorMessage: answer.error }),
      });
    },

    applyBookshelfCatalog(bookshelfCatalog) {
      newestCatalog();
      set({ bookshelfCatalog, bookshelfLoading: false });
    },

    enterHomeView() {
      set({ viewMode: 'home' });
      void get().loadBookshelfCatalog();
    },

    returnToActiveBook() {
      if (get().snapshot && get().activeBookId) set({ viewMode: 'workbench' });
    },

    async setTheme(theme) {
      set({ theme });
      if (!globalThis.novelApi) return;
      const answer = await answered(novelApi!.workspace.setTheme(theme));
      if (answer.ok) set({ settings: answer.data, theme: answer.data.theme });
    },

    applyThemeLocal: (theme) => set({ theme }),

    async removeRecentWorkspace(path) {
      if (!globalThis.novelApi) return;
      const answer = await answered(novelApi!.workspace.removeRecent(path));
      set(answer.ok ? { settings: answer.data } : { errorMessage: answer.error });
    },

    async pickAndOpenFolder() {
      if (!globalThis.novelApi) return;
      const answer = await answered(novelApi!.workspace.pickFolder());
      if (!answer.ok) set({ errorMessage: answer.error });
      else if (!answer.data.canceled && answer.data.path) {
        await get().openWorkspace(answer.data.path, { confirmUnsaved: true });
      }
    },

    async openWorkspace(targetPath, options) {
      if (options?.confirmUnsaved && promptIfUnsaved(get, { kind: 'open-workspace', targetPath })) return false;
      clearPendingDockOpens();
      return transitions.openWorkspace(targetPath);
    },

    async createDemoVault(options) {
      if (options?.confirmUnsaved && promptIfUnsaved(get, { kind: 'create-demo' })) return false;
      clearPendingDockOpens();
      return transitions.createDemoVault();
    },

    async closeWorkspace(options) {
      if (options?.confirmUnsaved && promptIfUnsaved(get, { kind: 'close-workspace' })) return false;
      clearPendingDockOpens();
      return transitions.closeWorkspace();
    },

    async refreshWorkspace() {
      if (!globalThis.novelApi) return;
      const isHere = sameWorkspace(get);
      const answer = await answered(novelApi!.workspace.refresh());
      if (!answer.ok || !answer.data || !isHere()) return;
      // The back end may be half-way to another workspace, whose tree does not belong beside these documents.
      if (!samePathHere(answer.data.workspaceRoot, get().snapshot?.workspaceRoot)) return;
      set({ snapshot: answer.data, activeBookId: pickInitialBookId(answer.data, get().activeBookId) });
    },

    setActiveBook(activeBookId) {
      if (activeBookId === get().activeBookId) return;
      const { rightRailTab } = get();
      set({
        activeBookId,
        dockedDocRelPath: null,
        entityModalRelPath: null,
        compareRelPath: null,
        rightRailTab: rightRailTab === 'docked-doc' ? 'assistant' : rightRailTab,
      });
    },

    toggleBookLock: () => set({ bookLocked: !get().bookLocked }),

    syncActiveBookFromFile(relPath) {
      const { bookLocked, snapshot, activeBookId } = get();
      const bookId = bookLocked ? null : resolveBookIdForRelPath(snapshot, relPath);
      if (bookId && bookId !== activeBookId) set({ activeBookId: bookId });
    },

    setActiveRelPath(activeRelPath) {
      set({ activeRelPath });
      if (activeRelPath) get().syncActiveBookFromFile(activeRelPath);
    },

    async handleWorkspaceChanged(events) {
      await get().refreshWorkspace();
      for (const { type, relPath, workspaceRoot } of events) {
        const root = get().snapshot?.workspaceRoot;
        if (workspaceRoot && !samePathHere(workspaceRoot, root)) continue;
        // A file replaced from outside comes as "unlink" and "add".
        if (type === 'change' || type === 'add') await get().syncExternalFileChange(relPath);
      }
    },
  };
}
