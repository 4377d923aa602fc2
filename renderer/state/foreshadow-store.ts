import { create } from 'zustand';
import type { NovelApi } from '#shared/bridge';
import type { PushedEvents } from '#shared/events';
import type { IpcResult } from '#shared/ipc';
import type { ForeshadowInput, ForeshadowItem, ForeshadowStatus, ForeshadowStore } from '#shared/records/foreshadow';
import { answered, newestOnly, onlyForward } from './bridge';
import { sameWorkspacePath } from './workspace-path';

/** The place in a document that the editor is asked to show. */
export interface ForeshadowScrollTarget
  extends Pick<ForeshadowItem, 'id' | 'anchorText' | 'contextBefore' | 'contextAfter'> {
  workspaceRelPath: string;
  /** Tells two requests for one place apart. */
  requestedAt: number;
}

interface ForeshadowFields {
  bookId: string | null;
  bookRoot: string | null;
  items: ForeshadowItem[];
  updatedAt: string | null;
  loading: boolean;
  error: string | null;
  pendingScrollTarget: ForeshadowScrollTarget | null;
}

/** Changes work on the book they name, shown or not; refused, they answer null or false and `error` tells why. */
interface ForeshadowActions {
  loadForeshadows(bookId: string, bookRoot: string): Promise<void>;
  upsertForeshadow(bookId: string, bookRoot: string, input: ForeshadowInput): Promise<ForeshadowItem | null>;
  toggleStatus(
    bookId: string,
    bookRoot: string,
    id: string,
    status: ForeshadowStatus,
    resolvedRelPath?: string,
  ): Promise<ForeshadowItem | null>;
  deleteForeshadow(bookId: string, bookRoot: string, id: string): Promise<boolean>;
  applyRemoteChanged(event: Pick<PushedEvents['foreshadow:changed'], 'bookRoot' | 'store'>): void;
  /** Follows the back end; answers how to stop. */
  initSubscription(): () => void;
  clearForeshadows(): void;
  requestScrollTarget(target: Omit<ForeshadowScrollTarget, 'requestedAt'>): void;
  clearScrollTarget(): void;
}

const EMPTY: ForeshadowFields = {
  bookId: null,
  bookRoot: null,
  items: [],
  updatedAt: null,
  loading: false,
  error: null,
  pendingScrollTarget: null,
};

/** The foreshadowing ledger of the book that the window shows. */
export const useForeshadowStore = create<ForeshadowFields & ForeshadowActions>()((set, get) => {
  const newestLoad = newestOnly();
  const forward = onlyForward();

  // Letter case counts on every system.
  const isShown = (bookRoot: string) => sameWorkspacePath(bookRoot, get().bookRoot, '');
  const show = ({ items, updatedAt }: ForeshadowStore) => set({ items, updatedAt, loading: false, error: null });

  async function change<T extends { store: ForeshadowStore }>(
    bookRoot: string,
    ask: (api: NovelApi['foreshadow']) => Promise<IpcResult<T>>,
  ): Promise<T | null> {
    const api = globalThis.novelApi?.foreshadow;
    if (!api) return null;
    const isNewer = forward();
    const answer = await answered(ask(api));
    if (!answer.ok) {
      set({ error: answer.error });
      return null;
    }
    if (isShown(bookRoot) && isNewer()) show(answer.data.store);
    return answer.data;
  }

  return {
    ...EMPTY,

    async loadForeshadows(bookId, bookRoot) {
      const api = globalThis.novelApi?.foreshadow;
      if (!api) return;
      const isNewest = newestLoad();
      const isNewer = forward();
      // Another book's hints would be offered as this one's, for good when the list can't be read.
      set({ ...(!isShown(bookRoot) && { items: [], updatedAt: null }), bookId, bookRoot, loading: true, error: null });
      const answer = await answered(api.list({ bookId, bookRoot }));
      if (!isNewest()) return;
      if (!answer.ok) set({ loading: false, error: answer.error });
      else if (isNewer()) show(answer.data);
      else set({ loading: false });
    },

    async upsertForeshadow(bookId, bookRoot, input) {
      const done = await change(bookRoot, (api) => api.upsert({ bookId, bookRoot, input }));
      return done?.item ?? null;
    },

    async toggleStatus(bookId, bookRoot, id, status, resolvedRelPath) {
      const done = await change(bookRoot, (api) => api.toggleStatus({ bookId, bookRoot, id, status, resolvedRelPath }));
      return done?.item ?? null;
    },

    async deleteForeshadow(bookId, bookRoot, id) {
      const done = await change(bookRoot, (api) => api.delete({ bookId, bookRoot, id }));
      return done?.deleted ?? false;
    },

    applyRemoteChanged({ bookRoot, store }) {
      if (isShown(bookRoot) && forward()()) show(store);
    },

    initSubscription: () => globalThis.novelApi?.onForeshadowChanged(get().applyRemoteChanged) ?? (() => {}),

    clearForeshadows() {
      newestLoad();
      set(EMPTY);
    },

    requestScrollTarget: (target) => set({ pendingScrollTarget: { ...target, requestedAt: Date.now() } }),
    clearScrollTarget: () => set({ pendingScrollTarget: null }),
  };
});
