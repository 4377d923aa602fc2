/*
 * Opens the knowledge-base index and the reference shelf and returns one object of read calls over
 * both. A call on the knowledge base runs inside `kb.use`, works out the mount statuses on that
 * same connection and hands them, or the ids of the enabled mounts, to the function that does the
 * query. Calls on references go straight to the shelf store. Both databases belong to the returned
 * object, and `close` shuts one of them by name.
 */
import type { KbDocFilter, KbMountStatus } from '#shared/records/knowledge';
import type { ReferenceRangeRequest, ReferenceSearchRequest } from '#shared/records/reference';
import { listMountStatusesFromDb } from './folders/mounts';
import { readKbDocById, readKbRangeById } from './folders/reads';
import { openKbIndex } from './folders/schema';
import { executeKbMountSearch } from './folders/search';
import { queryKbTree } from './folders/tree';
import type { LibraryDatabase, LibraryPaths } from './indexing';
import { openShelf } from './shelf/schema';
import { ReferenceShelfStore } from './shelf/shelf';
import type { Db } from './sqlite';
import type { BookKey, ReadScope } from './stores';

/**
 * Everything that only reads the two databases. It runs in a thread of its own too, so a search does not wait for a
 * novel that is being indexed. `syncing` names the mounts that are.
 */
export function createKnowledgeSearch(paths: LibraryPaths) {
  const databases = { kb: openKbIndex(paths.kb), shelf: openShelf(paths.shelf) };
  const { kb } = databases;
  const shelf = new ReferenceShelfStore(databases.shelf);
  const mountsOf = (db: Db, bookKey: BookKey, syncing: readonly string[] = []): KbMountStatus[] =>
    listMountStatusesFromDb(db, new Set(syncing), bookKey);
  // Gives undefined, not an empty set, when there is neither a book key nor `enforceBookScope`. An
  // empty set means that a scope applies but no mount is enabled in it, so the two results must
  // stay distinct.
  const resolveAllowedMountIds = (db: Db, { bookKey, enforceBookScope }: ReadScope) => {
    if (!enforceBookScope && !bookKey) return undefined;
    const enabled = mountsOf(db, bookKey).filter(({ effectiveEnabled }) => effectiveEnabled);
    return new Set(enabled.map(({ id }) => id));
  };

  return {
    listMounts: (bookKey: BookKey, syncing: readonly string[]) => kb.use((db) => mountsOf(db, bookKey, syncing)),
    listTree: (filter: KbDocFilter, syncing: readonly string[]) =>
      kb.use((db) => queryKbTree(db, mountsOf(db, filter.bookKey, syncing), filter)),
    // Takes no `syncing` names, so the statuses are worked out as if no mount were being indexed.
    search: (query: string, filter: KbDocFilter) =>
      kb.use((db) => executeKbMountSearch(db, mountsOf(db, filter.bookKey), query, filter)),
    // Without a second argument the scope is empty, and the document is then read with no list of
    // allowed mounts.
    readDoc: (docId: string, { maxLongPreviewChars, ...scope }: ReadScope & { maxLongPreviewChars?: number } = {}) =>
      kb.use((db) =>
        readKbDocById(db, docId, { allowedMountIds: resolveAllowedMountIds(db, scope), maxLongPreviewChars }),
      ),
    readRange: (
      docId: string,
      startIdx?: number,
      endIdx?: number,
      beforeCount?: number,
      afterCount?: number,
      { maxChars, ...scope }: ReadScope & { maxChars?: number } = {},
    ) =>
      kb.use((db) => {
        const allowedMountIds = resolveAllowedMountIds(db, scope);
        return readKbRangeById(db, { docId, startIdx, endIdx, beforeCount, afterCount, maxChars, allowedMountIds });
      }),

    listReferences: () => shelf.listOverview(),
    searchReferences: (request: ReferenceSearchRequest) => shelf.search(request),
    getReferenceResult: (request: { jobId: string }) => shelf.getResult(request),
    getReferenceCard: (request: { cardId: string; workId?: string }) => shelf.getCard(request),
    readReferenceRange: (request: ReferenceRangeRequest) => shelf.readRange(request),
    setExternalDbPath: (path: string | null) => shelf.setExternalDbPath(path),

    /** The next request opens it again. */
    close: (name: LibraryDatabase) => databases[name].close(),
  };
}
