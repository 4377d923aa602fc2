/*
 * Reads a prepared SQLite database of works and turns its rows into the same records that the
 * local shelf gives. The constructor opens the file read-only and notes which tables and views it
 * has. Later methods look into that set, so a database without `structures` or without a search
 * index gives less instead of failing. `search` puts a `cardId` on each hit, which `getCard` takes
 * apart again to find the stored row. The calls share one connection, which stays open until
 * `close`.
 */
import Database from 'better-sqlite3';
import type { NumberedParagraph, ReferenceHit, ReferenceRange, ReferenceWork } from '#shared/records/reference';
import { attempt } from '../../attempt';
import { statIfThere } from '../../files';
import { buildExcerptSnippet, buildFtsMatchExpression } from '../search-text';
import type { Db } from '../sqlite';

/**
 * The constructor refuses a file that lacks one of these. Other tables are optional and must be
 * looked up in `#tables` before a query names them.
 */
const REQUIRED_TABLES = ['works', 'volumes', 'revisions', 'blocks'];
const DEFAULT_LIMIT = 16;
const MAX_LIMIT = 40;
/** Types of structures that are no chapters. */
const CHAPTERS = "type NOT IN ('volume', 'frontmatter')";
const OF_WORKS = '(@works IS NULL OR w.work_id IN (SELECT value FROM json_each(@works)))';

/** A passage, scene or fact with all its stored columns, and the titles of its work and volume. */
export type ReferenceCard = Record<string, unknown>;

/**
 * Both ordinals belong to the range. `readRange` widens it by the two counts and then cuts it to
 * the paragraphs that exist.
 */
interface ExternalRangeRequest {
  workId?: string;
  volumeId: string;
  revisionId?: string;
  startOrdinal: number;
  endOrdinal: number;
  beforeCount: number;
  afterCount: number;
}

/** A row of one of the search tables, with the titles of its work and volume. */
interface Found {
  id: number;
  /**
   * From `bm25`, where a lower number is a better match, so good matches are negative.
   */
  rank: number;
  search_text: string;
  work_id: string;
  work_title: string;
  [column: string]: unknown;
}

/** Reads a database of works that was prepared elsewhere. Nothing is ever written to it. */
export class ExternalReferenceReader {
  readonly #db: Db;
  readonly #tables: ReadonlySet<string>;

  constructor(path: string) {
    if (!statIfThere(path)?.isFile()) throw new Error(`外部参考库文件不存在: ${path}`);
    this.#db = new Database(path, { readonly: true, timeout: 3000 });
    try {
      const names = this.#db.prepare("SELECT name FROM sqlite_master WHERE type IN ('table', 'view')").pluck().all();
      this.#tables = new Set(names as string[]);
      const missing = REQUIRED_TABLES.find((table) => !this.#tables.has(table));
      if (missing) throw new Error(`外部数据库缺少必要表 "${missing}"，不是兼容的 reference-v2.sqlite`);
    } catch (error) {
      // The connection is open by now, and a constructor that throws leaves its caller no object
      // to close.
      this.close();
      throw error;
    }
  }

  close(): void {
    attempt(() => this.#db.close());
  }

  /** Opening the database has found out already whether it is one of works. */
  check(): true {
    return true;
  }

  listWorks(): ReferenceWork[] {
    // Without `structures` the count is a literal 0, and the number of volumes is shown in its
    // place further down: a work of 3 volumes and no known chapters is listed with 3.
    const chapters = this.#tables.has('structures')
      ? `(SELECT count(*) FROM structures s JOIN volumes v ON v.volume_id = s.volume_id
          WHERE v.work_id = w.work_id AND s.${CHAPTERS})`
      : '0';
    const rows = this.#db
      .prepare<[], { workId: string; title: string; volumes: number; chapters: number; paragraphs: number }>(
        `SELECT w.work_id AS workId, w.title, ${chapters} AS chapters,
           (SELECT count(*) FROM volumes v WHERE v.work_id = w.work_id) AS volumes,
           (SELECT coalesce(sum(r.count), 0) FROM revisions r JOIN volumes v ON v.volume_id = r.volume_id
            WHERE v.work_id = w.work_id) AS paragraphs
         FROM works w WHERE w.deleted IS NULL ORDER BY w.title, w.work_id`,
      )
      .all();
    return rows.map(({ workId, title, volumes, chapters, paragraphs }) => ({
      workId,
      title,
      author: '外部参考库',
      sourceFormat: 'sqlite',
      chapterCount: chapters || volumes,
      paragraphCount: paragraphs,
      createdAt: '',
      source: 'external',
    }));
  }

  /**
   * Asks up to three indexes, brings their rows into one shape and ranks them together by `score`.
   * Terms that give no match expression return an empty list before any query.
   */
  search(
    terms: readonly string[],
    options: { workIds?: readonly string[]; categories?: readonly string[]; limit?: number } = {},
  ): ReferenceHit[] {
    const expression = buildFtsMatchExpression(terms);
    if (!expression) return [];
    // Kept between 1 and 40: a limit of 0 becomes 1, 7.9 becomes 7 and 100 becomes 40.
    const limit = Math.min(MAX_LIMIT, Math.max(1, Math.trunc(options.limit ?? DEFAULT_LIMIT)));
    const categories = (options.categories ?? []).map((category) => String(category).toLowerCase());
    // An empty list of categories allows everything. Otherwise one name in common is enough.
    const allows = (...wanted: string[]) =>
      categories.length === 0 || wanted.some((category) => categories.includes(category));
    // An empty list of works turns into null and so means all works, not none.
    const works = options.workIds?.length ? JSON.stringify(options.workIds) : null;
    const find = (table: string, index: string, most: number, hasVolume = true) =>
      this.#tables.has(table) && this.#tables.has(index)
        ? this.#db
            .prepare<[object], Found>(
              `SELECT t.*, w.title AS work_title, ${hasVolume ? 'v.title AS volume_title,' : ''} bm25(${index}) AS rank
               FROM ${index} JOIN ${table} t ON t.id = ${index}.rowid JOIN works w ON w.work_id = t.work_id
               ${hasVolume ? 'JOIN volumes v ON v.volume_id = t.volume_id' : ''}
               WHERE ${index} MATCH @expression AND w.deleted IS NULL AND ${OF_WORKS} ORDER BY rank, t.id LIMIT @most`,
            )
            .all({ expression, works, most })
        : [];
    // Each term that stands literally in `search_text` adds `weight`, and the rank adds 12 at
    // most. The sign is turned because good ranks are negative. A passage with 3 terms found and a
    // rank of -5.5 scores 2 * 3 + 5.5 = 11.5; with a rank of -20 it scores 6 + 12 = 18.
    const common = (row: Found, text: unknown, weight: number) => ({
      source: 'external' as const,
      workId: row.work_id,
      workTitle: row.work_title,
      snippet: buildExcerptSnippet(String(text ?? ''), terms),
      score: weight * terms.filter((term) => row.search_text.includes(term)).length + Math.min(12, -row.rank),
    });
    // Scenes and facets may each offer half the limit, rounded up. A limit of 16 thus gives at
    // most 16 + 8 + 8 = 32 candidates, of which the best 16 remain.
    const half = Math.ceil(limit / 2);

    const passages = allows('passage') ? find('passage_chunks', 'passage_fts', limit) : [];
    const scenes = allows('scene') ? find('scenes', 'scene_fts', half) : [];
    // One table holds characters and settings alike, so it is searched if either is wanted, and
    // the rows are sorted out below.
    const facets = allows('character', 'setting', 'facet') ? find('dossier_facets', 'facet_fts', half, false) : [];
    // For scenes and facets `hitId` holds the row id while `cardId` holds the key that `getCard`
    // looks up, so the two cannot be swapped. Passages use the row id for both.
    const hits = [
      ...passages.map((row) => ({
        ...common(row, row.text, 2),
        hitId: `ext:passage:${row.id}`,
        volumeId: String(row.volume_id),
        volumeTitle: String(row.volume_title),
        chapterTitle: String(row.chapter_title || row.volume_title),
        startOrdinal: Number(row.start_ordinal),
        endOrdinal: Number(row.end_ordinal),
        category: 'passage' as const,
        cardId: `passage:${row.id}`,
      })),
      ...scenes.map((row) => ({
        ...common(row, row.objective_summary, 2.2),
        hitId: `ext:scene:${row.id}`,
        volumeId: String(row.volume_id),
        volumeTitle: String(row.volume_title),
        chapterTitle: [row.chapter_title, row.title].filter(Boolean).join(' · '),
        startOrdinal: Number(row.evidence_start),
        endOrdinal: Number(row.evidence_end),
        category: 'scene' as const,
        cardId: `scene:${row.scene_id}`,
      })),
      ...facets.flatMap((row) => {
        const category = row.entity_type === 'character' ? ('character' as const) : ('setting' as const);
        // With `character` as the only category, rows about settings were found too and are
        // dropped here. This comes after the limit of the query, so fewer than `half` facets may
        // remain.
        if (!allows(category, 'facet')) return [];
        const evidence = firstEvidence(row.evidence_json);
        // A facet without a usable place starts at paragraph 1, ends where it starts and has an
        // empty volume id.
        const startOrdinal = evidence.start ?? 1;
        return {
          ...common(row, row.content, 2.2),
          hitId: `ext:facet:${row.id}`,
          volumeId: evidence.volume_id ?? '',
          volumeTitle: category === 'character' ? '人物档案' : '世界设定',
          chapterTitle: String(row.title),
          startOrdinal,
          endOrdinal: evidence.end ?? startOrdinal,
          category,
          cardId: `facet:${row.facet_id}`,
        };
      }),
    ];
    // The sort is stable, so hits with equal scores keep the order passages, scenes, facets.
    return hits.sort((a, b) => b.score - a.score).slice(0, limit);
  }

  /**
   * Finds the stored row behind a `cardId`. A given `workId` must match as well; without one the
   * id alone decides. Null means that there is no such card here, which lets the shelf go on to
   * its own passages.
   */
  getCard({ cardId, workId }: { cardId: string; workId?: string }): ReferenceCard | null {
    // The kind ends at the first colon, and the id may contain more of them: `scene:a:b` gives
    // `scene` and `a:b`.
    const [, kind = '', id = ''] = /^(\w+):(.*)$/s.exec(cardId) ?? [];
    // Names of tables and columns cannot be bound as parameters, so they are taken from this list
    // and not from the id. The prefix `loc` of local passages is not in it and leaves `table`
    // undefined.
    const [table, column] =
      { passage: ['passage_chunks', 'id'], scene: ['scenes', 'scene_id'], facet: ['dossier_facets', 'facet_id'] }[
        kind
      ] ?? [];
    // Passages are looked up by their numeric row id, so other text is turned away before `Number`
    // would make NaN of it.
    if (!table || !this.#tables.has(table) || (kind === 'passage' && !/^\d+$/.test(id))) return null;
    const hasVolume = kind !== 'facet';
    const card = this.#db
      .prepare(
        `SELECT t.*, w.title AS work_title ${hasVolume ? ', v.title AS volume_title' : ''}
         FROM ${table} t JOIN works w ON w.work_id = t.work_id
         ${hasVolume ? 'JOIN volumes v ON v.volume_id = t.volume_id' : ''}
         WHERE t.${column} = ? AND (? IS NULL OR t.work_id = ?)`,
      )
      .get(kind === 'passage' ? Number(id) : id, workId ?? null, workId ?? null);
    return (card as ReferenceCard | undefined) ?? null;
  }

  /**
   * Settles the revision first, because its paragraph count limits the window and its id selects
   * the blocks and chapters.
   */
  readRange(request: ExternalRangeRequest): ReferenceRange {
    const { workId = null, volumeId, revisionId = null } = request;
    // A named revision must belong to the volume, and `workId` is then not compared. Without one,
    // the revision with the highest `imported` value is taken, and `workId` counts if it is given.
    const revision = this.#db
      .prepare<[object], { revisionId: string; count: number; workId: string; workTitle: string; volumeTitle: string }>(
        `SELECT r.revision_id AS revisionId, r.count, w.work_id AS workId, w.title AS workTitle, v.title AS volumeTitle
         FROM revisions r JOIN volumes v ON v.volume_id = r.volume_id JOIN works w ON w.work_id = v.work_id
         WHERE r.volume_id = @volumeId AND (@revisionId IS NULL OR r.revision_id = @revisionId)
           AND (@revisionId IS NOT NULL OR @workId IS NULL OR w.work_id = @workId)
         ORDER BY r.imported DESC LIMIT 1`,
      )
      .get({ volumeId, revisionId, workId });
    if (!revision) throw new Error(`外部参考库中找不到分卷 ${volumeId}`);
    const { count } = revision;
    // Paragraphs 10 to 12 with 8 before and 12 after, in a revision of 20, become 2 to 20, as 12 +
    // 12 = 24 is cut to the count. A request far beyond the end leaves `start` above `end`, and
    // the query then finds no blocks.
    const start = Math.max(1, request.startOrdinal - request.beforeCount);
    const end = Math.min(count, request.endOrdinal + request.afterCount);
    const window = { volumeId, revisionId: revision.revisionId, start, end };
    // Blocks of other kinds are left out, so the ordinals that come back may have gaps.
    const blocks = this.#db
      .prepare<[object], { ordinal: number; text: string }>(
        `SELECT ordinal, text FROM blocks WHERE volume_id = @volumeId AND revision_id = @revisionId AND kind = 'text'
           AND ordinal BETWEEN @start AND @end ORDER BY ordinal`,
      )
      .all(window);
    const chapters = this.#chaptersIn(window);
    const paragraphs = blocks.map(({ ordinal, text }): NumberedParagraph => {
      // `find` stops at the first match and therefore depends on the order of `#chaptersIn`. If
      // one chapter spans 1 to 100 and another 40 to 50, paragraph 45 gets the title of the second
      // and paragraph 60 that of the first.
      const chapterTitle = chapters.find(({ from, to }) => from <= ordinal && ordinal <= to)?.title;
      return { ordinal, ...(chapterTitle && { chapterTitle }), text };
    });
    return {
      workId: revision.workId,
      workTitle: revision.workTitle,
      volumeId,
      volumeTitle: revision.volumeTitle,
      paragraphs,
      startOrdinal: start,
      endOrdinal: end,
      totalParagraphs: count,
      hasMoreBefore: start > 1,
      hasMoreAfter: end < count,
      source: 'external',
    };
  }

  /** The chapters that reach into a window, the shortest first: a block belongs to the innermost. */
  #chaptersIn(window: object): { title: string; from: number; to: number }[] {
    // Paragraphs then simply carry no chapter title.
    if (!this.#tables.has('structures')) return [];
    return this.#db
      .prepare<[object], { title: string; from: number; to: number }>(
        `SELECT title, start AS "from", "end" AS "to" FROM structures
         WHERE volume_id = @volumeId AND revision_id = @revisionId AND ${CHAPTERS}
           AND start <= @end AND "end" >= @start AND title <> '' ORDER BY "end" - start`,
      )
      .all(window);
  }
}

/**
 * Takes the first entry of a JSON array. Any other value, or an empty array, gives an empty
 * object, so that the caller falls back to its defaults.
 */
function firstEvidence(json: unknown): { volume_id?: string; start?: number; end?: number } {
  const evidence = attempt(() => JSON.parse(String(json)) as unknown);
  return (Array.isArray(evidence) && evidence[0]) || {};
}
