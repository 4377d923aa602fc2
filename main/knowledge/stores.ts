import type {
  KbDocContent,
  KbDocFilter,
  KbDocRange,
  KbMountStatus,
  KbOverview,
  KbSearchResult,
  KbTree,
} from '#shared/records/knowledge';
import type {
  ReferenceOverview,
  ReferenceRange,
  ReferenceRangeRequest,
  ReferenceSearchRequest,
  ReferenceSearchResult,
} from '#shared/records/reference';

/** The root of a book. Null, blank and "__global__" mean no book: then only what is enabled by default counts. */
export type BookKey = string | null | undefined;

/** Which mounts a read may reach: with neither field all of them, otherwise those enabled for the book. */
export interface ReadScope {
  bookKey?: BookKey;
  enforceBookScope?: boolean;
}

/**
 * The folders that the writer has mounted, searchable and readable. All work is done in threads of its own; the
 * methods reject with `SERVICE_UNAVAILABLE` when the index cannot be opened.
 */
export interface KnowledgeBase {
  listMounts(bookKey: BookKey): Promise<KbMountStatus[]>;
  getOverview(bookKey: BookKey): Promise<KbOverview>;
  /** At most `limit` documents (1 to 500, 200 when absent) of the mounts enabled for the book. */
  listTree(filter: KbDocFilter): Promise<KbTree>;
  /** At most `limit` hits (1 to 40, 15 when absent), notes first. */
  search(query: string, filter: KbDocFilter): Promise<KbSearchResult>;
  /** A note whole, a long work's beginning. Rejects with `NOT_FOUND` or `KB_SCOPE_DENIED`. */
  readDoc(docId: string, scope?: ReadScope & { maxLongPreviewChars?: number }): Promise<KbDocContent>;
  readRange(
    docId: string,
    startIdx?: number,
    endIdx?: number,
    beforeCount?: number,
    afterCount?: number,
    scope?: ReadScope & { maxChars?: number },
  ): Promise<KbDocRange>;
}

/** A passage, scene or fact with all its stored columns, and the titles of its work and volume. */
export type ReferenceCard = Record<string, unknown>;

/** The works that the writer has imported for study, and the external database that is attached to them. */
export interface ReferenceShelf {
  listOverview(): Promise<ReferenceOverview>;
  search(request: ReferenceSearchRequest): Promise<ReferenceSearchResult>;
  /** One of the last 50 results of `search`. */
  getResult(request: { jobId: string }): Promise<ReferenceSearchResult>;
  getCard(request: { cardId: string; workId?: string }): Promise<ReferenceCard>;
  readRange(request: ReferenceRangeRequest): Promise<ReferenceRange>;
}
