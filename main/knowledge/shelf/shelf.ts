/*
 * Answers searches, card lookups and range reads from the local database and from one external
 * database, if it is attached. While `#external` is null, the optional calls on it add nothing and
 * the local side answers alone. A search asks both sides, ranks their hits together by `score` and
 * keeps the result under a job id, from which `getResult` serves it again. When the external side
 * fails during a search or a listing, the local results are still returned and the message is kept
 * or shown in the overview.
 */
import { randomUUID } from 'node:crypto';
import type {
  NumberedParagraph,
  ReferenceHit,
  ReferenceOverview,
  ReferenceRange,
  ReferenceRangeRequest,
  ReferenceSearchRequest,
  ReferenceSearchResult,
  ReferenceWork,
} from '#shared/records/reference';
import { messageOf } from '../../errors';
import {
  buildExcerptSnippet,
  buildFtsMatchExpression,
  extractQueryCore,
  extractSearchTermsV2,
  parseOrdinalInput,
} from '../search-text';
import type { Db, RebuildableDatabase } from '../sqlite';
import type { ReferenceCard } from './external';
import { type ExternalReferences, externalReferences } from './external-process';
import { openShelf } from './schema';

const DEFAULT_LIMIT = 20;
const MAX_LIMIT = 40;
const MAX_JOBS = 50;
/**
 * Limits the paragraphs before a range and those after it, each on its own.
 */
const MAX_CONTEXT = 80;

/** Searches and reads the imported works, and beside them one attached external database. */
export class ReferenceShelf {
  readonly #database: RebuildableDatabase;
  /**
   * Stays set when the check of a new database fails, so the overview shows the path together with
   * the error.
   */
  #externalDbPath: string | null = null;
  #external: ExternalReferences | null = null;
  #externalDbError: string | undefined;
  /** The latest results by their ids, the oldest first. */
  readonly #jobCache = new Map<string, ReferenceSearchResult>();

  constructor(path: string) {
    this.#database = openShelf(path);
  }

  /** Attaches a database until the program ends; null detaches it. */
  async setExternalDbPath(path: string | null): Promise<ReferenceOverview> {
    this.#externalDbError = undefined;
    // A blank path detaches too, because it is empty once trimmed.
    this.#externalDbPath = path?.trim() || null;
    const external = this.#externalDbPath ? externalReferences(this.#externalDbPath) : null;
    // Set before the check is awaited. The comparison after a failure needs it: only if this same
    // object is still attached may it be removed.
    this.#external = external;
    try {
      await external?.check();
    } catch (error) {
      // Another one may have been attached meanwhile.
      if (this.#external === external) {
        this.#external = null;
        this.#externalDbError = messageOf(error as Error);
      }
      // The message has been kept for later overviews, but whoever asked for the attachment must
      // learn of the failure as well.
      throw error;
    }
    return this.listOverview();
  }

  /**
   * Lists the local works, the newest first, and the external ones after them. If the external
   * listing fails, its count is 0 and the error stands beside the local works.
   */
  async listOverview(): Promise<ReferenceOverview> {
    const works = this.#database.use((db) =>
      db
        .prepare<[], ReferenceWork>(
          `SELECT work_id AS workId, title, author, source_format AS sourceFormat, chapter_count AS chapterCount,
             paragraph_count AS paragraphCount, created_at AS createdAt, 'local' AS source
           FROM works ORDER BY created_at DESC, title`,
        )
        .all(),
    );
    // Begins with the error that was kept earlier. A failure of this listing replaces it in the
    // answer only and leaves the field as it was.
    let error = this.#externalDbError;
    let external: ReferenceWork[] = [];
    try {
      external = (await this.#external?.listWorks()) ?? [];
    } catch (failure) {
      error = messageOf(failure as Error);
    }
    return {
      works: [...works, ...external],
      externalDbPath: this.#externalDbPath,
      externalWorksCount: external.length,
      ...(error && { externalDbError: error }),
    };
  }

  async search(request: ReferenceSearchRequest): Promise<ReferenceSearchResult> {
    const query = String(request.query ?? '').trim();
    const terms = extractSearchTermsV2(query);
    // A missing limit means 20. `|| 1` catches NaN, so the text `abc` gives 1, as does 0, and 100
    // gives 40.
    const limit = Math.min(MAX_LIMIT, Math.max(1, Math.trunc(Number(request.limit ?? DEFAULT_LIMIT)) || 1));
    // Each return of `search` goes through here, so an answer without hits also has a job id that
    // can be asked for again.
    const answer = (message: string, hits: ReferenceHit[] = [], available = true) =>
      this.#cacheJob({ available, jobId: newJobId(), query, hits, totalCount: hits.length, message });

    // The external database is asked for its works only if the local shelf has none, which spares
    // a process in the usual case. A listing that fails counts as empty.
    const isEmpty = this.#database.use((db) => !db.prepare('SELECT 1 FROM works').get());
    if (isEmpty && !(await this.#external?.listWorks().catch(() => []))?.length) {
      const message = '当前参考书架为空，请先在「设置中心 → 参考书架」导入 .txt / .epub 参考书或挂载外部只读参考库。';
      return answer(message, [], false);
    }
    if (!buildFtsMatchExpression(terms)) return answer('检索词过短或仅包含停用词，请输入至少 2 个有效汉字或关键词。');

    const workIds = textsOf(request.workIds);
    const categories = textsOf(request.categories);
    const hits = this.#database.use((db) => queryLocalShelfPassages(db, query, terms, workIds, limit));
    try {
      // Waits for the external hits after the local ones are there. A failure is only noted, and
      // the search goes on with what it has.
      hits.push(...((await this.#external?.search(terms, { workIds, categories, limit })) ?? []));
    } catch (error) {
      this.#externalDbError = messageOf(error as Error);
    }
    // Passages of both sides are scored alike, 2 for each term found and at most 12 for the rank,
    // so their scores can be compared. Each side offers up to `limit` hits: 20 and 20 are cut to
    // the best 20.
    const best = hits.sort((a, b) => b.score - a.score).slice(0, limit);
    if (best.length === 0) return answer(`未在参考书架中找到与“${query}”匹配的内容。`);
    return answer(`共命中 ${best.length} 条参考片段（已启用繁简归一化与分词匹配）。`, best);
  }

  /** One of the last 50 results of `search`. */
  getResult({ jobId }: { jobId: string }): ReferenceSearchResult {
    const expired = '检索任务已过期或不存在，请重新发起检索。';
    // An unknown id gives a result without hits, not an error, and that result is not stored.
    return (
      this.#jobCache.get(jobId) ?? { available: true, jobId, query: '', hits: [], totalCount: 0, message: expired }
    );
  }

  /**
   * Asks the external database first. Its failure is held back, because the card may be a local
   * one, and is thrown only if the local shelf does not have it either.
   */
  async getCard({ workId, cardId }: { workId?: string; cardId: string }): Promise<ReferenceCard> {
    let failure: Error | undefined;
    const external = await this.#external?.getCard({ workId, cardId }).catch((error) => {
      failure = error;
    });
    if (external) return external;
    const card = this.#database.use((db) =>
      db
        .prepare(
          `SELECT p.*, w.title AS work_title, v.title AS volume_title
           FROM passages p JOIN works w ON w.work_id = p.work_id JOIN volumes v ON v.volume_id = p.volume_id
           WHERE p.passage_id = ? AND (? IS NULL OR p.work_id = ?)`,
        )
        // Search results name a passage with this prefix.
        .get(cardId.replace(/^loc:/, ''), workId || null, workId || null),
    );
    if (!card) throw failure ?? new Error(`找不到参考条目: ${cardId}`);
    return card as ReferenceCard;
  }

  /**
   * Without a `source` the local shelf is tried first, and the external database only if the
   * volume is not there. `external` skips the first step and `local` forbids the second.
   */
  async readRange(request: ReferenceRangeRequest): Promise<ReferenceRange> {
    const { volumeId, source, revisionId } = request;
    const workId = request.workId || undefined;
    // A numeric ordinal goes before the written form in `start`; with neither, reading begins at
    // paragraph 1.
    const startOrdinal = request.startOrdinal ?? parseOrdinalInput(request.start) ?? 1;
    // The end is never before the start: a request from 30 to 10 reads paragraph 30 alone.
    const endOrdinal = Math.max(startOrdinal, request.endOrdinal ?? parseOrdinalInput(request.end) ?? startOrdinal);
    const beforeCount = contextOf(request.beforeCount, 8);
    const afterCount = contextOf(request.afterCount, 12);
    const volume = source === 'external' ? undefined : this.#database.use((db) => findVolume(db, volumeId, workId));
    if (!volume) {
      if (!this.#external || source === 'local') throw new Error(`找不到分卷或参考位置: ${volumeId}`);
      const place = { workId, volumeId, revisionId: revisionId || undefined };
      // The counts are passed on and not applied here, since the number of paragraphs to cut at is
      // known only to the external side.
      return this.#external.readRange({ ...place, startOrdinal, endOrdinal, beforeCount, afterCount });
    }
    const { totalParagraphs } = volume;
    // With the default context, paragraph 30 of a volume of 35 gives 30 - 8 = 22 as the start and
    // 35 as the end, because 30 + 12 = 42 is too far. `hasMoreBefore` is then true and
    // `hasMoreAfter` false.
    const start = Math.max(1, startOrdinal - beforeCount);
    // A volume without paragraphs still gets 1 as its end, not 0.
    const end = Math.min(Math.max(1, totalParagraphs), endOrdinal + afterCount);
    const rows = this.#database.use((db) =>
      db
        .prepare<[string, string, number, number], Required<NumberedParagraph>>(
          `SELECT ordinal, chapter_title AS chapterTitle, text FROM paragraphs
           WHERE work_id = ? AND volume_id = ? AND ordinal BETWEEN ? AND ? ORDER BY ordinal`,
        )
        .all(volume.workId, volumeId, start, end),
    );
    return {
      ...volume,
      volumeId,
      paragraphs: rows.map(({ ordinal, chapterTitle, text }) => ({
        ordinal,
        ...(chapterTitle && { chapterTitle }),
        text,
      })),
      startOrdinal: start,
      endOrdinal: end,
      hasMoreBefore: start > 1,
      hasMoreAfter: end < totalParagraphs,
      source: 'local',
    };
  }

  /** The next call opens the database again. */
  close(): void {
    this.#database.close();
  }

  #cacheJob(result: ReferenceSearchResult): ReferenceSearchResult {
    this.#jobCache.set(result.jobId, result);
    // A Map keeps the order of insertion, so its first key is the oldest result. The 51st result
    // pushes out the first, and reading a result does not make it newer.
    const [oldest] = this.#jobCache.keys();
    if (this.#jobCache.size > MAX_JOBS) this.#jobCache.delete(oldest!);
    return result;
  }
}

/** These lists come from a page or a model, so anything may be in their place. */
const textsOf = (list: unknown): string[] =>
  Array.isArray(list) ? list.filter((item) => typeof item === 'string' && item) : [];

/**
 * The ten characters are eight hex digits, the hyphen of the UUID and one more digit.
 */
const newJobId = () => `job_${randomUUID().slice(0, 10)}`;

/**
 * `Number.isFinite` converts nothing, so null, a missing count and even the text `5` give the
 * default. 5.9 becomes 5, -3 becomes 0 and 200 becomes 80.
 */
const contextOf = (count: unknown, otherwise: number) =>
  Math.min(MAX_CONTEXT, Math.max(0, Number.isFinite(count) ? Math.trunc(count as number) : otherwise));

/**
 * The volume id is the primary key, so at most one row fits. A given `workId` must also match, and
 * a volume whose work has no row is not found.
 */
const findVolume = (db: Db, volumeId: string, workId: string | undefined) =>
  db
    .prepare<
      [string, string | null, string | null],
      Pick<ReferenceRange, 'workId' | 'workTitle' | 'volumeTitle' | 'totalParagraphs'>
    >(
      `SELECT v.work_id AS workId, w.title AS workTitle, v.title AS volumeTitle, v.paragraph_count AS totalParagraphs
       FROM volumes v JOIN works w ON w.work_id = v.work_id
       WHERE v.volume_id = ? AND (? IS NULL OR v.work_id = ?)`,
    )
    .get(volumeId, workId ?? null, workId ?? null);

/** Ranking happens inside the index. Only the passages that are returned are read. */
function queryLocalShelfPassages(
  db: Db,
  query: string,
  terms: readonly string[],
  workIds: readonly string[],
  limit: number,
): ReferenceHit[] {
  // Serves the snippet only. Which passages are found, and their scores, depend on the terms.
  const phrase = extractQueryCore(query);
  // Not tested for being empty, because `search` has already returned in that case.
  const expression = buildFtsMatchExpression(terms);
  // The inner query settles on the best `limit` rowids before `passages` is joined, so that long
  // texts are read for those alone. The plus in `+rowid` keeps SQLite from using the list of ids
  // as an index constraint; it only filters the matches. The outer `ORDER BY` is needed because a
  // join does not promise to keep the inner order.
  const rows = db
    .prepare<
      [object],
      Omit<ReferenceHit, 'snippet' | 'score' | 'source' | 'category'> & {
        text: string;
        searchText: string;
        rank: number;
      }
    >(
      `SELECT 'loc:' || p.passage_id AS hitId, p.work_id AS workId, w.title AS workTitle, p.volume_id AS volumeId,
         v.title AS volumeTitle, iif(p.chapter_title = '', v.title, p.chapter_title) AS chapterTitle,
         p.start_ordinal AS startOrdinal, p.end_ordinal AS endOrdinal, p.text, p.search_text AS searchText,
         best.rank
       FROM (
         SELECT rowid AS id, rank FROM passage_fts
         WHERE passage_fts MATCH @expression AND (@works IS NULL OR +rowid IN (
           SELECT id FROM passages WHERE work_id IN (SELECT value FROM json_each(@works))))
         ORDER BY rank, rowid LIMIT @limit
       ) best JOIN passages p USING (id) JOIN works w ON w.work_id = p.work_id
       JOIN volumes v ON v.volume_id = p.volume_id
       ORDER BY best.rank, p.id`,
    )
    .all({ expression, works: workIds.length > 0 ? JSON.stringify(workIds) : null, limit });
  // Takes the text, the search text and the rank out of the hit once they have given the snippet
  // and the score. Two terms found and a rank of -3 make 2 * 2 + 3 = 7.
  return rows.map(({ text, searchText, rank, ...row }) => ({
    ...row,
    source: 'local',
    snippet: buildExcerptSnippet(text, terms, phrase),
    score: 2 * terms.filter((term) => searchText.includes(term)).length + Math.min(12, -rank),
    category: 'passage',
  }));
}
