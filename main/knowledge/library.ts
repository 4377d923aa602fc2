import { existsSync } from 'node:fs';
import type { KbSyncProgress } from '#shared/records/knowledge';
import { followUp } from '../follow-up';
import { callWorker, type Remote, remoteOf } from '../remote';
import type { KnowledgeBase } from './folders/knowledge-base';
import type { FoldersNews, MountedFolders } from './folders/mounted-folders';
import type { ReferenceShelf } from './shelf/shelf';
import type { ImportedWorks } from './shelf/works';

type LibraryDatabase = 'kb' | 'shelf';

/** What a thread offers: the functions of the store that it has for each database. */
export interface LibraryThread {
  call(database: LibraryDatabase, name: string, args: unknown[]): unknown;
}

interface LibraryEvents {
  onSyncProgress(progress: KbSyncProgress): void;
  /** What is mounted, what it contains or what it is enabled for has changed. */
  onChanged(): void;
  /** A database was no database any more. It was put aside, and a new one begins empty. */
  onDamaged(database: LibraryDatabase): void;
}

/** The answers while nothing is mounted. They need no thread. */
const NOTHING_MOUNTED: { [Name in keyof (KnowledgeBase & MountedFolders)]?: unknown } = {
  listMounts: [],
  spreadOverBooks: 0,
  moveBook: 0,
  stopWatchersUnder: 0,
};

export type Library = ReturnType<typeof openLibrary>;

/**
 * Mounted folders and imported works. One thread writes, another searches; each starts when it is first needed, which
 * for writers without a mounted folder may be never.
 */
export function openLibrary(paths: Record<LibraryDatabase, string>, events: LibraryEvents) {
  let isClosed = false;
  let index: Remote<LibraryThread> | undefined;
  let search: Remote<LibraryThread> | undefined;
  const indexing = () => (index ??= callWorker('knowledge-index', { workerData: paths, onNews }));
  const searching = () => (search ??= callWorker('knowledge-search', { workerData: paths }));

  /** The stores of a database. When a call finds it damaged, it is put aside, and later calls find a new one. */
  const open = <Writer, Reader>(database: LibraryDatabase) => {
    /** How often it was put aside. A call that began before must not do it again. */
    let repairs = 0;
    let repairing: Promise<void> | undefined;
    const putAside = async () => {
      repairs++;
      await search?.call(database, 'close', []);
      await indexing().call(database, 'setAside', []);
      events.onDamaged(database);
    };
    const repair = () => (repairing ??= putAside().finally(() => (repairing = undefined)));
    const storeIn = <Store>(thread: () => Remote<LibraryThread>) =>
      remoteOf<Store>(async (name, args) => {
        if (name in NOTHING_MOUNTED && !existsSync(paths.kb)) return NOTHING_MOUNTED[name as never];
        // The call would open the damaged file again.
        await repairing?.catch(() => {});
        if (isClosed) throw new Error('本地知识库服务已关闭');
        const before = repairs;
        try {
          return await thread().call(database, name, args);
        } catch (error) {
          const { code } = error as { code?: unknown };
          if (code === 'INDEX_DAMAGED' && repairs === before && !isClosed) await repair();
          throw error;
        }
      });
    return { writer: storeIn<Writer>(indexing), reader: storeIn<Reader>(searching), repair };
  };
  const kb = open<MountedFolders, KnowledgeBase>('kb');
  const shelf = open<ImportedWorks, ReferenceShelf>('shelf');

  const onNews = (news: FoldersNews) => {
    if (isClosed) return;
    if ('progress' in news) events.onSyncProgress(news.progress);
    else if ('syncing' in news) followUp('noting what is synced', () => kb.reader.noteSyncing(news.syncing));
    else if ('changed' in news) events.onChanged();
    else followUp('repairing an index', kb.repair);
  };

  return {
    folders: kb.writer,
    knowledge: kb.reader,
    works: shelf.writer,
    referenceShelf: shelf.reader,
    /** Watches the mounted folders and looks for what changed in them while the program did not run. */
    followFolders(): void {
      if (!isClosed && existsSync(paths.kb)) indexing();
    },
    async close(): Promise<void> {
      isClosed = true;
      const closeIn = (thread?: Remote<LibraryThread>) =>
        (['kb', 'shelf'] as const).map((database) => thread?.call(database, 'close', []));
      await Promise.allSettled([...closeIn(index), ...closeIn(search)]);
    },
  };
}
