import { type IpcResult, succeeded } from '#shared/ipc';
import type { AppSettings } from '#shared/records/settings';
import type { WorkspaceSnapshot } from '#shared/records/workspace';
import { answered, newestOnly } from '../bridge';
import { clearPendingDockOpens } from '../tab-bridge';
import { samePathHere } from '../workspace-path';
import { bumpWorkspaceEpoch, sameWorkspace } from './belonging';
import { saveUntilClean, unsavedBuffers } from './buffers';
import type { GetState, SetState } from './slice';
import { enqueueRendererTransition } from './transition-queue';
import { pickInitialBookId, resolveBookIdForRelPath } from './tree';
import type { UnsavedFile, WorkspaceActions, WorkspaceFields } from './types';
import { buildUnsavedFilesList, promptIfUnsaved } from './unsaved';

/** What every opened or closed workspace starts from. */
const createEmptyBuffersReset = ({ unsavedModal }: WorkspaceFields) => ({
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
  // A question about documents that are gone; whether the window may close has to be answered all the same.
  unsavedModal: unsavedModal?.action.kind === 'close-window' ? unsavedModal : null,
});

/** What the back end has open now, and the settings that it keeps the opened workspaces in. */
interface Opened {
  snapshot: WorkspaceSnapshot | null;
  settings: AppSettings | null;
}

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
  /** A transition that gives up half-way leaves the back end with the workspace that the window shows. */
  function transition(commit: (isStale: () => boolean) => Promise<boolean>): Promise<boolean> {
    return enqueueRendererTransition(async (isStale) => {
      if (!globalThis.novelApi || isStale()) return false;
      backEndRoot = shownRoot();
      const done = await commit(isStale);
      if (!done) await returnToShownWorkspace();
      return done;
    });
  }

  let backEndRoot: string | null = null;
  const shownRoot = () => get().snapshot?.workspaceRoot ?? null;

  async function returnToShownWorkspace(): Promise<void> {
    const shown = shownRoot();
    if (backEndRoot === shown) return;
    await answered<unknown>(shown ? novelApi!.workspace.open(shown) : novelApi!.workspace.close());
    backEndRoot = shown;
    // Nobody watched over it meanwhile.
    void get().refreshWorkspace();
    for (const relPath of Object.keys(get().openFiles)) void get().syncExternalFileChange(relPath);
  }

  /**
   * Takes the back end to another workspace. Unsaved text stays behind, saved if that is allowed, else as drafts.
   * Only the open workspace takes either: for what was typed on the way there it goes back and leaves once more.
   */
  async function leaveShown<T extends WorkspaceSnapshot | null>(
    isStale: () => boolean,
    leave: () => Promise<IpcResult<T>>,
    { mayStillSave = false } = {},
  ): Promise<IpcResult<Opened>> {
    const kept = new Map<string, string>();
    const unkept = () =>
      unsavedBuffers(get().openFiles).filter(({ relPath, content }) => kept.get(relPath) !== content);

    for (let go: () => Promise<IpcResult<WorkspaceSnapshot | null>> = leave; ; ) {
      if (mayStillSave) await flushDirtyIfAutoSaveEnabled();
      for (const { relPath, content, contentHash: baseContentHash } of unkept()) {
        kept.set(relPath, content);
        const draft = { workspaceRoot: shownRoot() ?? undefined, relPath, content, baseContentHash };
        await answered(novelApi!.drafts.save(draft));
      }
      const answer = await answered(go());
      if (!answer.ok) return answer;
      const root = answer.data?.workspaceRoot ?? null;
      backEndRoot = root;
      const settings = await answered(novelApi!.workspace.getSettings());
      if (isStale() || unkept().length === 0) {
        return succeeded({ snapshot: answer.data, settings: settings.ok ? settings.data : get().settings });
      }
      await returnToShownWorkspace();
      go = () => (root ? novelApi!.workspace.open(root) : novelApi!.workspace.close());
    }
  }

  async function applyOpenedSnapshot({ snapshot, settings }: Opened, status: string): Promise<true> {
    bumpWorkspaceEpoch();
    set({
      ...createEmptyBuffersReset(get()),
      snapshot,
      activeBookId: pickInitialBookId(snapshot, null),
      settings,
      errorMessage: null,
      ...(snapshot ? { viewMode: 'workbench' as const } : {}),
    });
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
        const answer = await leaveShown(isStale, () => novelApi!.workspace.open(targetPath), {
          mayStillSave: onUnsavedAbort !== undefined,
        });
        if (isStale()) return false;
        return answer.ok ? applyOpenedSnapshot(answer.data, '已打开工作区') : failed(answer.error);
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
        await applyOpenedSnapshot(answer.data, '已创建示例书库');
        void get().loadBookshelfCatalog();
        return true;
      }),

    closeWorkspace: () =>
      transition(async (isStale) => {
        await get().saveWorkspaceSessionNow();
        if (isStale()) return false;
        const answer = await leaveShown(isStale, () => novelApi!.workspace.close());
        if (isStale()) return false;
        if (!answer.ok) return failed(answer.error);
        bumpWorkspaceEpoch();
        set({ ...createEmptyBuffersReset(get()), snapshot: null, activeBookId: null, rightRailTab: 'assistant' });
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
  const newestRefresh = newestOnly();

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
      const isNewest = newestRefresh();
      const { snapshot } = get();
      const answer = await answered(novelApi!.workspace.refresh());
      if (!answer.ok || !isNewest()) return;
      // What came meanwhile may be newer than this or older, and only another look tells.
      if (!isHere() || get().snapshot !== snapshot) return get().refreshWorkspace();
      // The back end may be half-way to another workspace, whose tree does not belong beside these documents.
      if (!answer.data || !samePathHere(answer.data.workspaceRoot, get().snapshot?.workspaceRoot)) return;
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
