import type { KbSyncProgress } from '#shared/records/knowledge';
import { openKbIndex } from './folders/schema';
import { KnowledgeBaseStore } from './folders/store';
import { parseReferenceFile } from './parsing/reference-file';
import { openShelf } from './shelf/schema';
import { deleteWorkFromDb, insertImportedBookIntoDb } from './shelf/works';
import { INDEX_DAMAGED } from './sqlite';

export interface LibraryPaths {
  kb: string;
  shelf: string;
}
export type LibraryDatabase = keyof LibraryPaths;

/** What the indexing side reports unasked. */
export type IndexNews =
  { progress: KbSyncProgress } | { syncing: string[] } | { changed: true } | { damaged: LibraryDatabase };

/**
 * Everything that writes to the two databases: reading mounted folders and imported works, and what the writer changes
 * of mounts. It runs in a thread of its own, so all writes take turns.
 */
export function createKnowledgeIndex(paths: LibraryPaths, tell: (news: IndexNews) => void) {
  const databases = { kb: openKbIndex(paths.kb), shelf: openShelf(paths.shelf) };
  const openStore = () =>
    new KnowledgeBaseStore({
      database: databases.kb,
      onSyncProgress: (progress) => tell({ progress }),
      onSyncing: (syncing) => tell({ syncing }),
      onChanged: () => tell({ changed: true }),
      onBackgroundError: (error) => {
        if ((error as { code?: unknown }).code === INDEX_DAMAGED) tell({ damaged: 'kb' });
      },
    });
  let store = openStore();
  type Store = KnowledgeBaseStore;
  return {
    addMount: (...args: Parameters<Store['addMount']>) => store.addMount(...args),
    removeMount: (mountId: string) => store.removeMount(mountId),
    updateMountScope: (...args: Parameters<Store['updateMountScope']>) => store.updateMountScope(...args),
    syncMount: (...args: Parameters<Store['syncMount']>) => store.syncMount(...args),
    syncAll: () => store.syncAll(),
    migrateLegacyGlobalDefaultsToBooks: (bookRoots: readonly string[]) =>
      store.migrateLegacyGlobalDefaultsToBooks(bookRoots),
    stopWatchersUnder: (bookRoot: string) => store.stopWatchersUnder(bookRoot),
    cleanupBookScope: (bookRoot: string) => store.cleanupBookScope(bookRoot),
    moveBookScope: (from: string, to: string) => store.moveBookScope(from, to),

    async importFile(path: string) {
      const work = await parseReferenceFile(path);
      return databases.shelf.use((db) => insertImportedBookIntoDb(db, work));
    },
    deleteWork: (workId: string) => databases.shelf.use((db) => deleteWorkFromDb(db, workId)),

    /** Puts a damaged database aside. The searching side must have closed it before. */
    async setAside(name: LibraryDatabase) {
      if (name === 'kb') await store.dispose();
      databases[name].setAside();
      if (name === 'kb') store = openStore();
    },
    async close() {
      await store.dispose();
      databases.shelf.close();
    },
  };
}
