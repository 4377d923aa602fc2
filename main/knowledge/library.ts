import { existsSync } from 'node:fs';
import type { KbMountStatus, KbOverview, KbSyncProgress, ScopeChange } from '#shared/records/knowledge';
import type { ReferenceOverview, ReferenceWork } from '#shared/records/reference';
import { followUp } from '../follow-up';
import { callWorker, type Remote } from '../remote';
import type { MountInput } from './folders/mounts';
import type { createKnowledgeIndex, IndexNews, LibraryDatabase, LibraryPaths } from './indexing';
import type { createKnowledgeSearch } from './searching';
import type { BookKey, KnowledgeBase, ReferenceShelf } from './stores';

/** What the program itself does with mounted folders, besides what `KnowledgeBase` offers to all. */
export interface MountedFolders extends KnowledgeBase {
  addMount(input: MountInput, options: { bookKey?: BookKey; enableForBookKey?: BookKey }): Promise<KbMountStatus>;
  removeMount(mountId: string): Promise<boolean>;
  updateMountScope(change: ScopeChange & { mountId: string }): Promise<KbMountStatus>;
  /** Both resolve when the folders have been read. */
  syncMount(mountId: string, bookKey: BookKey): Promise<KbMountStatus>;
  syncAll(): Promise<void>;
  migrateLegacyGlobalDefaultsToBooks(bookRoots: string[]): Promise<number>;
  stopWatchersUnder(bookRoot: string): Promise<number>;
  cleanupBookScope(bookRoot: string): Promise<number>;
  moveBookScope(oldBookRoot: string, newBookRoot: string): Promise<number>;
}

export interface ImportedWorks extends ReferenceShelf {
  importFile(path: string): Promise<ReferenceWork>;
  deleteWork(workId: string): Promise<boolean>;
  /** Attaches an external database until the program ends; null detaches it. */
  setExternalDbPath(path: string | null): Promise<ReferenceOverview>;
}

interface LibraryEvents {
  onSyncProgress(progress: KbSyncProgress): void;
  /** What is mounted, what it contains or what it is enabled for has changed. */
  onChanged(): void;
  /** A database was no database any more. It was put aside, and a new one begins empty. */
  onDamaged(database: LibraryDatabase): void;
}

/**
 * Mounted folders and imported works. One thread writes, another searches; each starts when it is first needed, which
 * for writers without a mounted folder may be never.
 */
export function openLibrary(paths: LibraryPaths, events: LibraryEvents) {
  let syncing: readonly string[] = [];
  let isClosed = false;
  let index: Remote<ReturnType<typeof createKnowledgeIndex>> | undefined;
  let search: Remote<ReturnType<typeof createKnowledgeSearch>> | undefined;

  const onNews = (news: IndexNews) => {
    if (isClosed) return;
    if ('progress' in news) events.onSyncProgress(news.progress);
    else if ('syncing' in news) syncing = news.syncing;
    else if ('changed' in news) events.onChanged();
    else followUp('repairing an index', () => repair(news.damaged));
  };
  const assertOpen = () => {
    if (isClosed) throw new Error('本地知识库服务已关闭');
  };
  const indexing = () => {
    assertOpen();
    index ??= callWorker('knowledge-index', { workerData: paths, onNews });
    return index;
  };
  const searching = () => {
    assertOpen();
    search ??= callWorker('knowledge-search', { workerData: paths });
    return search;
  };

  /** How often each database was put aside. A request that began before must not do it again. */
  const repairs = { kb: 0, shelf: 0 };
  /** What is put aside now. Requests wait for it, as they would open the damaged file again. */
  const repairing = new Map<LibraryDatabase, Promise<void>>();
  const putAside = async (database: LibraryDatabase) => {
    repairs[database]++;
    await search?.close(database);
    await indexing().setAside(database);
    events.onDamaged(database);
  };
  const repair = (database: LibraryDatabase): Promise<void> => {
    const running = repairing.get(database) ?? putAside(database).finally(() => repairing.delete(database));
    repairing.set(database, running);
    return running;
  };
  const watched =
    (database: LibraryDatabase) =>
    async <T>(request: () => Promise<T>): Promise<T> => {
      await repairing.get(database)?.catch(() => {});
      const before = repairs[database];
      try {
        return await request();
      } catch (error) {
        const { code } = error as { code?: unknown };
        if (code === 'INDEX_DAMAGED' && repairs[database] === before && !isClosed) await repair(database);
        throw error;
      }
    };
  const kb = watched('kb');
  const shelf = watched('shelf');
  /** For changes that concern only existing mounts. */
  const ifMounted = async (change: () => Promise<number>) => (existsSync(paths.kb) ? kb(change) : 0);

  const listMounts = async (bookKey: BookKey): Promise<KbMountStatus[]> => {
    assertOpen();
    return existsSync(paths.kb) ? kb(() => searching().listMounts(bookKey, syncing)) : [];
  };
  const folders: MountedFolders = {
    listMounts,
    getOverview: async (bookKey) => overviewOf(await listMounts(bookKey)),
    listTree: (filter) => kb(() => searching().listTree(filter, syncing)),
    search: (query, filter) => kb(() => searching().search(query, filter)),
    readDoc: (...args) => kb(() => searching().readDoc(...args)),
    readRange: (...args) => kb(() => searching().readRange(...args)),
    addMount: (...args) => kb(() => indexing().addMount(...args)),
    removeMount: (mountId) => kb(() => indexing().removeMount(mountId)),
    updateMountScope: (change) => kb(() => indexing().updateMountScope(change)),
    syncMount: (...args) => kb(() => indexing().syncMount(...args)),
    syncAll: () => kb(() => indexing().syncAll()),
    migrateLegacyGlobalDefaultsToBooks: (bookRoots) =>
      ifMounted(() => indexing().migrateLegacyGlobalDefaultsToBooks(bookRoots)),
    stopWatchersUnder: async (bookRoot) => (index ? kb(() => indexing().stopWatchersUnder(bookRoot)) : 0),
    cleanupBookScope: (bookRoot) => ifMounted(() => indexing().cleanupBookScope(bookRoot)),
    moveBookScope: (from, to) => ifMounted(() => indexing().moveBookScope(from, to)),
  };
  const works: ImportedWorks = {
    listOverview: () => shelf(() => searching().listReferences()),
    search: (request) => shelf(() => searching().searchReferences(request)),
    getResult: (request) => shelf(() => searching().getReferenceResult(request)),
    getCard: (request) => shelf(() => searching().getReferenceCard(request)),
    readRange: (request) => shelf(() => searching().readReferenceRange(request)),
    setExternalDbPath: (path) => shelf(() => searching().setExternalDbPath(path)),
    importFile: (path) => shelf(() => indexing().importFile(path)),
    deleteWork: (workId) => shelf(() => indexing().deleteWork(workId)),
  };

  return {
    folders,
    works,
    /** Watches the mounted folders and looks for what changed in them while the program did not run. */
    followFolders(): void {
      if (!isClosed && existsSync(paths.kb)) indexing();
    },
    async close(): Promise<void> {
      isClosed = true;
      await Promise.allSettled([index?.close(), search?.close('kb'), search?.close('shelf')]);
    },
  };
}

const overviewOf = (mounts: KbMountStatus[]): KbOverview => {
  const sum = (count: 'docCount' | 'noteCount' | 'longWorkCount') =>
    mounts.reduce((total, mount) => total + mount[count], 0);
  return {
    mounts,
    totalDocs: sum('docCount'),
    totalNotes: sum('noteCount'),
    totalLongWorks: sum('longWorkCount'),
    activeMountCount: mounts.filter(({ effectiveEnabled }) => effectiveEnabled).length,
  };
};
