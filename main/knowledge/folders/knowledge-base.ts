import type {
  KbDocContent,
  KbDocFilter,
  KbDocRange,
  KbMountStatus,
  KbRangeRequest,
  KbSearchResult,
  KbTree,
} from '#shared/records/knowledge';
import type { BookKey } from '../../sources';
import type { RebuildableDatabase } from '../sqlite';
import { listMountStatusesFromDb } from './mounts';
import { readKbDocById, readKbRangeById } from './reads';
import { openKbIndex } from './schema';
import { executeKbMountSearch } from './search';
import { queryKbTree } from './tree';

/**
 * The folders that the writer has mounted, searchable and readable. Each method throws `SERVICE_UNAVAILABLE` when the
 * index cannot be opened.
 */
export class KnowledgeBase {
  readonly #database: RebuildableDatabase;
  #syncing: ReadonlySet<string> = new Set();

  constructor(path: string) {
    this.#database = openKbIndex(path);
  }

  listMounts(bookKey: BookKey): KbMountStatus[] {
    return this.#database.use((db) => listMountStatusesFromDb(db, this.#syncing, bookKey));
  }

  /** At most `limit` documents (1 to 500, 200 when absent) of the mounts enabled for the book. */
  listTree(filter: KbDocFilter): KbTree {
    return this.#database.use((db) => queryKbTree(db, this.listMounts(filter.bookKey), filter));
  }

  /** At most `limit` hits (1 to 40, 15 when absent), notes first. */
  search(query: string, filter: KbDocFilter): KbSearchResult {
    return this.#database.use((db) => executeKbMountSearch(db, this.listMounts(filter.bookKey), query, filter));
  }

  /** A note whole, a long work's beginning. Throws `NOT_FOUND`, or `KB_SCOPE_DENIED` for what is off in the book. */
  readDoc(docId: string, bookKey: BookKey): KbDocContent {
    return this.#database.use((db) => readKbDocById(db, this.listMounts(bookKey), docId));
  }

  /** Throws as `readDoc` does. */
  readRange(request: KbRangeRequest): KbDocRange {
    return this.#database.use((db) => readKbRangeById(db, this.listMounts(request.bookKey), request));
  }

  /** Takes the ids of the mounts that are being synced now, which only `MountedFolders` knows. */
  noteSyncing(mountIds: string[]): void {
    this.#syncing = new Set(mountIds);
  }

  /** The next call opens the index again. */
  close(): void {
    this.#database.close();
  }
}
