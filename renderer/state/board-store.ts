import { create } from 'zustand';
import { applyBoardPatch } from '#shared/board/patch';
import type { NovelApi } from '#shared/bridge';
import type { PushedEvents } from '#shared/events';
import type { IpcResult } from '#shared/ipc';
import type { BoardDocument, BoardPatchOp, OutlinePresetData } from '#shared/records/board';
import { answered, newestOnly, onlyForward } from './bridge';
import { samePathHere } from './workspace-path';
import { onDocumentSaved, useWorkspaceStore } from './workspace-store';

interface BoardFields {
  /** The book asked for last. */
  bookId: string | null;
  bookRoot: string | null;
  /** The book whose board is held; null until it has loaded. */
  loadedBookRoot: string | null;
  board: BoardDocument | null;
  outlinePreset: OutlinePresetData | null;
  /** Of chapters and outlines, by book-relative path; grows with every outline that is read. */
  summariesByRelPath: Record<string, string>;
  loading: boolean;
  presetLoading: boolean;
  saving: boolean;
  /** "saved" shows for a moment only. */
  saveStatus: 'idle' | 'saving' | 'saved' | 'error';
  error: string | null;
  /** Nodes that the board is asked to show; `ts` tells two requests apart. */
  pendingFocusTarget: { pageId: string; nodeIds: string[]; ts: number } | null;
}

/** Edits show at once and answer whether they were stored; before the book's board has loaded they are refused. */
interface BoardActions {
  loadBoard(bookId: string, bookRoot: string): Promise<void>;
  loadOutlinePresetData(
    bookId: string,
    bookRoot: string,
    options?: { sourceDir?: string; relPaths?: string[] },
  ): Promise<void>;
  /** Takes over an outline that somebody else has read. */
  mergeOutlinePresetData(bookRoot: string, data: OutlinePresetData): void;
  writeBoard(board: BoardDocument): Promise<boolean>;
  /** All of the operations are stored or none. */
  patchBoard(ops: BoardPatchOp[]): Promise<boolean>;
  applyRemoteBoardChanged(event: Pick<PushedEvents['board:changed'], 'bookRoot' | 'board'>): void;
  /** Follows the back end; answers how to stop. */
  initBoardSubscription(): () => void;
  focusBoardTarget(pageId: string, nodeIds: readonly string[]): void;
  clearPendingFocusTarget(): void;
  clearBoard(): void;
}

const EMPTY: BoardFields = {
  bookId: null,
  bookRoot: null,
  loadedBookRoot: null,
  board: null,
  outlinePreset: null,
  summariesByRelPath: {},
  loading: false,
  presetLoading: false,
  saving: false,
  saveStatus: 'idle',
  error: null,
  pendingFocusTarget: null,
};

const SAVED_BADGE_MS = 1800;

/** The story board of the book that the window shows. */
export const useBoardStore = create<BoardFields & BoardActions>()((set, get) => {
  const newestLoad = newestOnly();
  const newestPreset = newestOnly();
  const forward = onlyForward();
  let badgeTimer: ReturnType<typeof setTimeout> | undefined;

  /**
   * The board as the back end last told it, and the edits it has not answered yet. While there are any,
   * the window shows its own board: each thing told meanwhile lacks the edits that came after it.
   */
  const nothingHeld = () => ({
    stored: null as BoardDocument | null,
    underway: 0,
    /** Of an edit since the window last showed what is stored. */
    failure: null as string | null,
  });
  let held = nothingHeld();

  const isShown = (bookRoot: string) => samePathHere(bookRoot, get().bookRoot);

  function take(board: BoardDocument): void {
    held.stored = board;
    if (held.underway === 0) set({ board, loadedBookRoot: get().bookRoot });
  }

  async function edit(
    change: (board: BoardDocument) => BoardDocument,
    ask: (
      api: NovelApi['board'],
      book: { bookId: string; bookRoot: string },
      board: BoardDocument,
    ) => Promise<IpcResult<BoardDocument>>,
  ): Promise<boolean> {
    const api = globalThis.novelApi?.board;
    const { bookId, bookRoot, board: before } = get();
    if (!api || !bookId || !bookRoot || !before) return false;
    const board = change(before);
    const mine = held;
    const isNewer = forward();
    mine.underway += 1;
    set({ board, saving: true, saveStatus: 'saving', error: null });
    const answer = await answered(ask(api, { bookId, bookRoot }, board));
    if (mine !== held) return false;
    mine.underway -= 1;
    if (!answer.ok) mine.failure = answer.error;
    else if (isNewer()) mine.stored = answer.data;
    if (mine.underway === 0) settle();
    return answer.ok;
  }

  function settle(): void {
    const { stored, failure } = held;
    held.failure = null;
    set({ board: stored, saving: false, saveStatus: failure ? 'error' : 'saved', error: failure });
    clearTimeout(badgeTimer);
    badgeTimer = setTimeout(() => {
      if (get().saveStatus === 'saved') set({ saveStatus: 'idle' });
    }, SAVED_BADGE_MS);
  }

  return {
    ...EMPTY,

    async loadBoard(bookId, bookRoot) {
      const api = globalThis.novelApi?.board;
      if (!api) return;
      const isNewest = newestLoad();
      const isNewer = forward();
      if (get().board && isShown(bookRoot)) {
        set({ bookId, bookRoot, error: null });
      } else {
        held = nothingHeld();
        set({ ...EMPTY, bookId, bookRoot, loading: true });
      }
      const answer = await answered(api.read({ bookId, bookRoot }));
      if (!isNewest()) return;
      set({ loading: false, error: answer.ok ? null : answer.error });
      if (!answer.ok) return;
      if (isNewer()) take(answer.data);
      void get().loadOutlinePresetData(bookId, bookRoot);
    },

    async loadOutlinePresetData(bookId, bookRoot, { sourceDir, relPaths = [] } = {}) {
      const api = globalThis.novelApi?.board;
      if (!api) return;
      const isNewest = newestPreset();
      set({ presetLoading: true });
      const request = { bookId, bookRoot, sourceDir, relPaths: [...new Set(relPaths)] };
      const answer = await answered(api.getOutlinePresetData(request));
      if (!isNewest()) return;
      set({ presetLoading: false });
      if (answer.ok) get().mergeOutlinePresetData(bookRoot, answer.data);
    },

    mergeOutlinePresetData(bookRoot, outlinePreset) {
      if (!isShown(bookRoot)) return;
      set(({ summariesByRelPath }) => ({
        outlinePreset,
        summariesByRelPath: { ...summariesByRelPath, ...outlinePreset.summariesByRelPath },
      }));
    },

    writeBoard: (next) =>
      edit(
        () => ({ ...next, version: 3, updatedAt: new Date().toISOString() }),
        (api, book, board) => api.write({ ...book, board }),
      ),

    async patchBoard(ops) {
      if (ops.length === 0) return false;
      return edit(
        (board) => patchedIfPossible(board, ops),
        (api, book) => api.patch({ ...book, ops }),
      );
    },

    applyRemoteBoardChanged({ bookRoot, board }) {
      if (!isShown(bookRoot) || !forward()()) return;
      take(board);
      if (held.underway === 0) set({ error: null });
    },

    initBoardSubscription: () => globalThis.novelApi?.onBoardChanged(get().applyRemoteBoardChanged) ?? (() => {}),

    focusBoardTarget(pageId, nodeIds) {
      set({ pendingFocusTarget: { pageId, nodeIds: [...nodeIds], ts: Date.now() } });
      const { board } = get();
      const isOtherPage = board?.activePageId !== pageId && board?.pages.some(({ id }) => id === pageId);
      if (isOtherPage) void get().patchBoard([{ op: 'setActivePage', id: pageId }]);
    },

    clearPendingFocusTarget() {
      if (get().pendingFocusTarget) set({ pendingFocusTarget: null });
    },

    clearBoard() {
      newestLoad();
      newestPreset();
      held = nothingHeld();
      set(EMPTY);
    },
  };
});

// What the board shows of a chapter follows its text.
onDocumentSaved(({ id, bookRoot }) => {
  const { board, loadOutlinePresetData } = useBoardStore.getState();
  if (board || useWorkspaceStore.getState().bottomDrawerOpen) void loadOutlinePresetData(id, bookRoot);
});

/** The back end has the last word on operations that don't fit: its board may be ahead of the shown one. */
function patchedIfPossible(board: BoardDocument, ops: BoardPatchOp[]): BoardDocument {
  try {
    return applyBoardPatch(board, ops);
  } catch {
    return board;
  }
}
