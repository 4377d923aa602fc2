import { answered } from '../bridge';
import { saveHeldBackEdits } from '../held-back-edits';
import { clearPendingDockOpens, getDockApi, openWorkspaceTab, panelPath, whenDockReady } from '../tab-bridge';
import { sameWorkspace } from './belonging';
import type { BookTabTransitions } from './book-tabs';
import { forgetDraft, saveUntilClean, unsavedBuffers } from './buffers';
import type { GetState, SetState } from './slice';
import type { WorkspaceTransitions } from './transitions';
import { flattenWorkspaceFiles, pickInitialBookId } from './tree';
import type { UnsavedAction, UnsavedFile, UnsavedModal, UnsavedWorkActions, WorkspaceState } from './types';

export const buildUnsavedFilesList = (state: Pick<WorkspaceState, 'openFiles'>): UnsavedFile[] =>
  unsavedBuffers(state.openFiles).map(({ relPath, name }) => ({ relPath, name }));

/** True when there is something to ask about; the prompt then carries the action out. */
export function promptIfUnsaved(get: GetState, action: UnsavedAction): boolean {
  const files = buildUnsavedFilesList(get());
  if (files.length > 0) get().openUnsavedPromptForAction(action, files);
  return files.length > 0;
}

const CONTINUE = { saveLabel: '保存全部并继续', discardLabel: '放弃修改并继续' };
const CLOSE_BOOK = { title: '关闭作品前保存未保存修改', ...CONTINUE };
const SWITCH_BOOK = { title: '切换作品前保存未保存修改', ...CONTINUE };
const SWITCH_WORKSPACE = { title: '切换工作区前保存未保存修改', ...CONTINUE };
const PROMPTS: Record<UnsavedAction['kind'], Pick<UnsavedModal, 'title' | 'saveLabel' | 'discardLabel'>> = {
  'close-tab': { title: '关闭标签页前保存未保存修改', saveLabel: '保存并关闭', discardLabel: '放弃修改并关闭' },
  'close-window': {
    title: '关闭窗口前保存未保存修改',
    saveLabel: '保存全部并关闭',
    discardLabel: '放弃修改并关闭',
  },
  'open-workspace': SWITCH_WORKSPACE,
  'create-demo': SWITCH_WORKSPACE,
  'close-workspace': SWITCH_WORKSPACE,
  'open-bookshelf-book': SWITCH_BOOK,
  'switch-book-tab': SWITCH_BOOK,
  'close-book-tab': CLOSE_BOOK,
  'close-book-to-home': CLOSE_BOOK,
};
const QUIT_PROMPT = { title: '退出前保存未保存修改', saveLabel: '保存全部并退出', discardLabel: '放弃修改并退出' };

export function unsavedPrompt(action: UnsavedAction, files: UnsavedFile[]): UnsavedModal {
  const message =
    files.length === 1 ? `「${files[0]!.name}」尚有未保存的修改。` : `以下 ${files.length} 个文档尚有未保存的修改：`;
  const texts = action.kind === 'close-window' && action.reason === 'quit' ? QUIT_PROMPT : PROMPTS[action.kind];
  return { ...texts, message, files, action, error: null };
}

export function createUnsavedWorkActions(
  set: SetState,
  get: GetState,
  transitions: WorkspaceTransitions & BookTabTransitions,
): UnsavedWorkActions {
  const closeHandlers = new Map<string, () => void>();

  function closeTab(relPath: string): void {
    get().closeFileBuffer(relPath);
    closeHandlers.get(relPath)?.();
  }

  /** Saves one file after the other; the first that stays unsaved keeps the prompt open. */
  async function saveListed(modal: UnsavedModal): Promise<boolean> {
    for (const file of modal.files) {
      if (!get().openFiles[file.relPath]?.dirty || (await saveUntilClean(get, file.relPath))) continue;
      if (get().unsavedModal !== modal) return false;
      const left = modal.files.filter(({ relPath }) => get().openFiles[relPath]?.dirty);
      const error = get().errorMessage ?? `保存「${file.name}」失败，请先解决冲突或检查文件权限`;
      set({ unsavedModal: { ...modal, files: left.length > 0 ? left : [file], error } });
      return false;
    }
    return true;
  }

  function discardListed(files: UnsavedFile[]): void {
    set((state) => {
      const openFiles = { ...state.openFiles };
      for (const { relPath } of files) {
        const buffer = openFiles[relPath];
        if (buffer)
          openFiles[relPath] = { ...buffer, content: buffer.savedContent, dirty: false, recoveredFromDraft: false };
      }
      // Why they could not be saved doesn't matter any more.
      return { openFiles, errorMessage: null };
    });
    for (const { relPath } of files) {
      void forgetDraft(get, relPath);
      // The window may stay open after all, and the disk hold another version than the one that was worked on.
      void get().syncExternalFileChange(relPath);
    }
  }

  async function carryOut(action: UnsavedAction): Promise<unknown> {
    if (action.kind === 'close-tab') return closeTab(action.relPath);
    if (action.kind === 'close-window') return get().confirmClose(action, true);
    clearPendingDockOpens();
    switch (action.kind) {
      case 'open-workspace':
        return transitions.openWorkspace(action.targetPath);
      case 'create-demo':
        return transitions.createDemoVault();
      case 'close-workspace':
        return transitions.closeWorkspace();
      case 'open-bookshelf-book':
        return transitions.performOpenBookshelfBook(action.entry);
      case 'switch-book-tab':
        return transitions.performSwitchBookTab(action.bookRoot);
      case 'close-book-tab':
        return transitions.performCloseBookTab(action.bookRoot);
      case 'close-book-to-home':
        return transitions.performCloseBookToHome();
    }
  }

  return {
    openUnsavedPromptForAction: (action, files) =>
      set({ unsavedModal: get().unsavedModal ?? unsavedPrompt(action, files) }),
    setUnsavedModal: (unsavedModal) => set({ unsavedModal }),

    async confirmClose({ requestId, reason }, allow) {
      if (allow && reason === 'quit') set({ quittingLocked: true });
      const answer = await answered(novelApi!.window.confirmClose({ requestId, allow }));
      // Nobody waits for it any more: the quit was called off while the writer was deciding.
      if (allow && !(answer.ok && answer.data.ok)) set({ quittingLocked: false });
    },

    async resolveUnsavedModal(choice) {
      const modal = get().unsavedModal;
      if (!modal) return;
      if (choice === 'cancel') {
        set({ unsavedModal: null });
        const { action } = modal;
        if (action.kind === 'close-window') await get().confirmClose(action, false);
        return;
      }
      if (choice === 'save' && !(await saveListed(modal))) return;
      if (choice === 'discard') discardListed(modal.files);
      // While the question stands nothing is typed that would be left behind.
      if (modal.action.kind !== 'close-tab') await get().saveWorkspaceSessionNow();
      // Another workspace may have come into view meanwhile.
      if (get().unsavedModal !== modal) return;
      set({ unsavedModal: null });
      await carryOut(modal.action);
    },

    requestCloseTab(relPath) {
      const buffer = get().openFiles[relPath];
      if (buffer?.dirty)
        get().openUnsavedPromptForAction({ kind: 'close-tab', relPath }, [{ relPath, name: buffer.name }]);
      else closeTab(relPath);
    },

    registerTabCloseHandler(relPath, handler) {
      if (handler) closeHandlers.set(relPath, handler);
      else closeHandlers.delete(relPath);
    },

    setViewState: (relPath, viewState) =>
      set(({ viewStates }) => ({ viewStates: { ...viewStates, [relPath]: viewState } })),

    async saveWorkspaceSessionNow() {
      // Every way out of a workspace or the window passes here.
      await saveHeldBackEdits();
      const { restoringSession, snapshot, openFiles, activeBookId, activeRelPath, viewStates } = get();
      if (!globalThis.novelApi || restoringSession || !snapshot) return;
      const openRelPaths =
        getDockApi()
          ?.panels.map(panelPath)
          .filter((relPath) => relPath in openFiles) ??
        Object.values(openFiles)
          .filter((buffer) => !buffer.backgroundOnly)
          .map(({ relPath }) => relPath);
      const { workspaceRoot } = snapshot;
      await answered(novelApi!.session.save({ workspaceRoot, activeBookId, openRelPaths, activeRelPath, viewStates }));
    },

    async restoreSessionAndDrafts(snapshot) {
      clearPendingDockOpens();
      set({ restoringSession: true, recoverableDrafts: [], viewStates: {} });
      const isHere = sameWorkspace(get);
      try {
        const { workspaceRoot } = snapshot;
        const [session, drafts] = await Promise.all([
          answered(novelApi!.session.load(workspaceRoot)),
          answered(novelApi!.drafts.listForWorkspace(workspaceRoot)),
        ]);
        await whenDockReady();
        if (!isHere()) return;
        const valid = new Set(flattenWorkspaceFiles(snapshot.tree).map(({ relPath }) => relPath));
        // Before the writer can go on in one of these documents. Where one has gone, its draft is all there is of the text.
        if (drafts.ok) set({ recoverableDrafts: drafts.data });

        if (session.ok && session.data) {
          const { openRelPaths, activeRelPath, activeBookId, viewStates } = session.data;
          set({
            viewStates: Object.fromEntries(Object.entries(viewStates).filter(([relPath]) => valid.has(relPath))),
            activeBookId: pickInitialBookId(snapshot, activeBookId),
          });
          const tabs = [...new Set(openRelPaths)].filter((relPath) => valid.has(relPath));
          for (const relPath of tabs) {
            await openWorkspaceTab(relPath);
            if (!isHere()) return;
          }
          if (activeRelPath && tabs.includes(activeRelPath) && activeRelPath !== tabs.at(-1)) {
            await openWorkspaceTab(activeRelPath);
            if (!isHere()) return;
          }
        }
      } finally {
        if (isHere()) set({ restoringSession: false });
      }
    },

    async restoreAllRecoverableDrafts() {
      const drafts = get().recoverableDrafts;
      const isHere = sameWorkspace(get);
      const restored = new Set<string>();
      // What was written since the workspace opened must not give way to an older text.
      await transitions.flushDirtyIfAutoSaveEnabled();
      const files = new Set(flattenWorkspaceFiles(get().snapshot?.tree ?? []).map(({ relPath }) => relPath));
      for (const { relPath, content, baseContentHash } of drafts) {
        // Deleted or moved by another program, the document is made anew at its old place.
        if (isHere() && !files.has(relPath)) await get().createFile(relPath, content);
        await openWorkspaceTab(relPath).catch(() => {});
        const loaded = isHere() && (await get().openFile(relPath, false, { activate: false }));
        if (!isHere()) return;
        const buffer = get().openFiles[relPath];
        if (!loaded || !buffer || buffer.dirty) continue;
        restored.add(relPath);
        if (content === buffer.content) continue;
        const contentHash = baseContentHash ?? buffer.contentHash;
        const recovered = { ...buffer, content, contentHash, dirty: true, recoveredFromDraft: true };
        set(({ openFiles }) => ({ openFiles: { ...openFiles, [relPath]: recovered } }));
      }
      if (drafts.length === 0) return;
      const left = drafts.filter(({ relPath }) => !restored.has(relPath));
      set({ recoverableDrafts: left });
      if (left.length > 0)
        set({ errorMessage: `有 ${left.length} 份草稿的文档无法打开或还有未保存的修改，草稿仍保留在列表中` });
      if (restored.size > 0) {
        get().flashStatus(`已恢复 ${restored.size} 份未保存草稿至编辑器，请核对后按 Ctrl+S 保存`);
      }
    },

    async discardAllRecoverableDrafts() {
      const { recoverableDrafts, snapshot } = get();
      if (globalThis.novelApi && snapshot) {
        const { workspaceRoot } = snapshot;
        await Promise.all(
          recoverableDrafts.map(({ relPath }) => answered(novelApi!.drafts.clear({ workspaceRoot, relPath }))),
        );
      }
      set({ recoverableDrafts: [] });
      get().flashStatus('已清理残留未保存草稿');
    },
  };
}
