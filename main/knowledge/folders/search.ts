import type {
  KbDocFilter,
  KbDocFormat,
  KbDocKind,
  KbDocSummary,
  KbMountStatus,
  KbSearchHit,
  KbSearchResult,
  KbTree,
} from '#shared/records/knowledge';
import {
  buildExcerptSnippet,
  buildFtsMatchExpression,
  extractSearchTermsV2,
  hanPairs,
  normalizeTextV2,
} from '../search-text';
import { type Db, parseJsonStringArray } from '../sqlite';
import { contentVersion } from './mounts';

const DEFAULT_TREE_LIMIT = 200;
const MAX_TREE_LIMIT = 500;
const DEFAULT_SEARCH_LIMIT = 15;
const MAX_SEARCH_LIMIT = 40;
const MAX_HITS: Record<KbDocKind, number> = { note: 1, long_work: 2 };

export const clamp = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value));

/** Without blanks and slashes around it; null when all folders are wanted. */
function normalizeKbFolderPrefix(folder: unknown): string | null {
  if (typeof folder !== 'string') return null;
  const path = process.platform === 'win32' ? folder.replaceAll('\\', '/') : folder;
  return (
    path
      .trim()
      .replace(/^\/+/, '')
      .replace(/(?<!\/)\/+$/, '') || null
  );
}

/** A condition on `kb_docs d` for the parameters @mounts, @kind and @folder. */
const DOC_FILTER = `d.mount_id IN (SELECT value FROM json_each(@mounts))
  AND (@kind IS NULL OR d.doc_kind = @kind)
  AND (@folder IS NULL OR d.folder_path = @folder OR substr(d.folder_path, 1, length(@folder) + 1) = @folder || '/')`;

const filterOf = (mountIds: readonly string[], { docKind, folderPrefix }: KbDocFilter) => ({
  mounts: JSON.stringify(mountIds),
  kind: docKind ?? null,
  folder: normalizeKbFolderPrefix(folderPrefix),
});

const activeIds = (mounts: readonly KbMountStatus[], mountId?: string) =>
  mounts.filter(({ id, effectiveEnabled }) => effectiveEnabled && (!mountId || id === mountId)).map(({ id }) => id);

export function queryKbTree(db: Db, mounts: KbMountStatus[], filter: KbDocFilter): KbTree {
  const targets = activeIds(mounts, filter.mountId);
  const limit = clamp(Math.trunc(filter.limit ?? DEFAULT_TREE_LIMIT), 1, MAX_TREE_LIMIT);
  const rows = db
    .prepare<[object], DocRow>(
      `SELECT ${DOC_FIELDS}, d.folder_path AS folderPath, d.updated_at AS updatedAt
       FROM kb_docs d JOIN kb_mounts m ON m.mount_id = d.mount_id
       WHERE ${DOC_FILTER} ORDER BY d.doc_kind <> 'note', d.rel_path LIMIT @limit`,
    )
    .all({ ...filterOf(targets, filter), limit });
  const docs = rows.map(docFactsOf) as KbDocSummary[];
  const folders = new Map<string, KbTree['folders'][number]>();
  for (const { mountId, mountName, folderPath } of docs) {
    const key = `${mountId}/${folderPath}`;
    const folder = folders.get(key) ?? { mountId, mountName, folderPath, docCount: 0 };
    folder.docCount++;
    folders.set(key, folder);
  }
  return { mounts, folders: [...folders.values()], docs, totalDocs: docs.length };
}

/** What is told of a document, read from `kb_docs d` and `kb_mounts m`. */
export const DOC_FIELDS = `d.doc_id AS docId, d.mount_id AS mountId, m.name AS mountName, d.rel_path AS relPath, d.title,
  d.format, d.doc_kind AS docKind, d.char_count AS charCount, d.paragraph_count AS paragraphCount,
  d.tags_json AS tags, d.aliases_json AS aliases, d.headings_json AS headings`;

export interface DocRow {
  docId: string;
  mountId: string;
  mountName: string;
  relPath: string;
  title: string;
  format: KbDocFormat;
  docKind: KbDocKind;
  charCount: number;
  paragraphCount: number;
  tags: string;
  aliases: string;
  headings: string;
}

/** Reads the lists of a row. */
export const docFactsOf = <Row extends DocRow>({ tags, aliases, headings, ...row }: Row) => ({
  ...row,
  tags: parseJsonStringArray(tags),
  aliases: parseJsonStringArray(aliases),
  headings: parseJsonStringArray(headings),
});

export function executeKbMountSearch(
  db: Db,
  mounts: readonly KbMountStatus[],
  rawQuery: unknown,
  filter: KbDocFilter,
): KbSearchResult {
  const query = String(rawQuery ?? '').trim();
  const activeMountCount = activeIds(mounts).length;
  const targets = activeIds(mounts, filter.mountId);
  const answer = (message: string, hits: KbSearchHit[] = []): KbSearchResult => ({
    available: activeMountCount > 0,
    query,
    hits,
    totalCount: hits.length,
    activeMountCount,
    message,
  });
  if (activeMountCount === 0) {
    return answer('当前未启用任何本地知识库文件夹，请在「设置中心 → 参考书架与知识库」挂载文件夹。');
  }
  if (!query) return answer('请输入检索关键词。');
  if (targets.length === 0) return answer('指定的知识库挂载在当前作品未启用或不存在。');
  const hits = queryKbFtsSearch(db, query, targets, filter);
  if (hits.length === 0) return answer(`在当前启用的知识库中未检索到与“${query}”直接匹配的内容。`);
  return answer(`共在 ${activeMountCount} 个知识库中命中 ${hits.length} 条结果（技巧/卡片优先排序）。`, hits);
}

interface ChunkRow {
  id: number;
  chunkId: string;
  docId: string;
  mountId: string;
  mountName: string;
  relPath: string;
  title: string;
  format: KbDocFormat;
  docKind: KbDocKind;
  chapterTitle: string;
  paragraphStart: number;
  paragraphEnd: number;
  text: string;
  searchText: string;
  tags: string;
}

function queryKbFtsSearch(db: Db, query: string, mountIds: readonly string[], filter: KbDocFilter): KbSearchHit[] {
  const limit = clamp(Math.trunc(filter.limit ?? DEFAULT_SEARCH_LIMIT), 1, MAX_SEARCH_LIMIT);
  const kinds = kindsOfChunks(db, filterOf(mountIds, filter));
  const terms = extractSearchTermsV2(query);
  const hits = scoredHits(db, terms, rankChunks(db, terms, kinds, limit * 4));
  return pickHits(hits.length > 0 ? hits : substringHits(db, terms, normalizeTextV2(query), kinds, limit * 2), limit);
}

/**
 * The best matches of each kind, so that many notes cannot hide a long work. Words that most passages contain count for
 * nothing in the ranking but take most of its time, so they are searched only when the others find too little.
 */
function rankChunks(db: Db, terms: readonly string[], kinds: KindsOfChunks, most: number): Map<number, number> {
  const distinctive = terms.filter((term) => !isEverywhere(db, term));
  const wanted = Math.min(most, kinds.notes) + Math.min(most, kinds.longWorks);
  const ranks = rankMatches(db, distinctive, kinds, most);
  return ranks.size === wanted || distinctive.length === terms.length ? ranks : rankMatches(db, terms, kinds, most);
}

/** Whether a word is in more than half of all passages, for which bm25 gives no points. */
function isEverywhere(db: Db, term: string): boolean {
  db.exec('CREATE VIRTUAL TABLE IF NOT EXISTS temp.kb_terms USING fts5vocab (main, kb_fts, row)');
  const passages = db.prepare('SELECT doc FROM temp.kb_terms WHERE term = ?').pluck().get(term) as number | undefined;
  const all = db.prepare('SELECT max(id) FROM kb_chunks').pluck().get() as number;
  return (passages ?? 0) > all / 2;
}

function rankMatches(db: Db, terms: readonly string[], kinds: KindsOfChunks, most: number): Map<number, number> {
  const ranks = new Map<number, number>();
  const left = { [NOTE]: Math.min(most, kinds.notes), [LONG_WORK]: Math.min(most, kinds.longWorks) };
  const expression = buildFtsMatchExpression(terms);
  if (!expression || left[NOTE] + left[LONG_WORK] === 0) return ranks;
  // Ranking happens inside the index. Joined are only the rows that are read in the end.
  const ranked = db.prepare('SELECT rowid, rank FROM kb_fts WHERE kb_fts MATCH ? ORDER BY rank').raw();
  for (const [id, rank] of ranked.iterate(expression) as Iterable<[number, number]>) {
    const kind = kinds.of[id];
    if (kind === undefined || kind === OUTSIDE || left[kind as typeof NOTE] === 0) continue;
    ranks.set(id, rank);
    left[kind as typeof NOTE]--;
    if (left[NOTE] + left[LONG_WORK] === 0) break;
  }
  return ranks;
}

function scoredHits(db: Db, terms: readonly string[], ranks: ReadonlyMap<number, number>): KbSearchHit[] {
  return readChunks(db, [...ranks.keys()]).map((row) => {
    const tags = parseJsonStringArray(row.tags);
    const names = normalizeTextV2([row.title, row.relPath, ...tags].join(' '));
    const count = (text: string) => terms.filter((term) => text.includes(term)).length;
    const score =
      2.2 * count(row.searchText) +
      4 * count(names) +
      clamp(-ranks.get(row.id)!, 0, 14) +
      (row.docKind === 'note' ? 14 : 0);
    return toHit(row, terms, score);
  });
}

/** Passages that hold the words as they were typed, when no single word was found. */
function substringHits(
  db: Db,
  terms: readonly string[],
  normalizedQuery: string,
  kinds: KindsOfChunks,
  most: number,
): KbSearchHit[] {
  const wanted = terms[0] ?? normalizedQuery;
  if (normalizedQuery.length < 2 || kinds.notes + kinds.longWorks === 0) return [];
  // Every pair of Chinese characters is in the index; without one all texts have to be read.
  const pairs = [...hanPairs(wanted)].map((pair) => `"${pair}"`);
  const rows =
    pairs.length > 0
      ? db
          .prepare(
            `SELECT c.id FROM kb_fts f CROSS JOIN kb_chunks c ON c.id = f.rowid
             WHERE f.kb_fts MATCH ? AND instr(c.search_text, ?) > 0 ORDER BY c.id`,
          )
          .pluck()
          .iterate(pairs.join(' AND '), wanted)
      : db.prepare('SELECT id FROM kb_chunks WHERE instr(search_text, ?) > 0 ORDER BY id').pluck().iterate(wanted);
  const found = { [NOTE]: [] as number[], [LONG_WORK]: [] as number[] };
  const hasAll = (ofKind: readonly number[], existing: number) => ofKind.length === Math.min(most, existing);
  for (const id of rows as Iterable<number>) {
    const ofKind = found[kinds.of[id] as typeof NOTE];
    if (ofKind && ofKind.length < most) ofKind.push(id);
    if (hasAll(found[NOTE], kinds.notes) && hasAll(found[LONG_WORK], kinds.longWorks)) break;
  }
  const ids = [...found[NOTE], ...found[LONG_WORK]].slice(0, most);
  return readChunks(db, ids).map((row) => toHit(row, [wanted], row.docKind === 'note' ? 16 : 4));
}

/** The best hits, of which each document gives only a few. */
function pickHits(hits: KbSearchHit[], limit: number): KbSearchHit[] {
  const { compare } = new Intl.Collator('zh-CN');
  const taken = new Map<string, number>();
  return hits
    .sort((a, b) => b.score - a.score || compare(a.relPath, b.relPath))
    .filter(({ docId, docKind }) => {
      const before = taken.get(docId) ?? 0;
      taken.set(docId, before + 1);
      return before < MAX_HITS[docKind];
    })
    .slice(0, limit);
}

const readChunks = (db: Db, ids: readonly number[]): ChunkRow[] =>
  db
    .prepare<[string], ChunkRow>(
      `SELECT c.id, c.chunk_id AS chunkId, c.doc_id AS docId, c.mount_id AS mountId, m.name AS mountName,
         d.rel_path AS relPath, d.title, d.format, d.doc_kind AS docKind, c.chapter_title AS chapterTitle,
         c.start_ordinal AS paragraphStart, c.end_ordinal AS paragraphEnd, c.text, c.search_text AS searchText,
         d.tags_json AS tags
       FROM json_each(?) wanted JOIN kb_chunks c ON c.id = wanted.value
       JOIN kb_docs d ON d.doc_id = c.doc_id JOIN kb_mounts m ON m.mount_id = c.mount_id
       ORDER BY wanted.key`,
    )
    .all(JSON.stringify(ids));

function toHit(row: ChunkRow, terms: readonly string[], score: number): KbSearchHit {
  const { id: _, chunkId, chapterTitle, text, searchText: __, tags, ...found } = row;
  return {
    hitId: `kb:${chunkId}`,
    ...found,
    ...(chapterTitle && { chapterTitle }),
    snippet: buildExcerptSnippet(text, terms),
    score,
    tags: parseJsonStringArray(tags),
  };
}

const OUTSIDE = 0;
const NOTE = 1;
const LONG_WORK = 2;

interface KindsOfChunks {
  /** By the row of the chunk: `NOTE`, `LONG_WORK`, or `OUTSIDE` of what is searched. */
  of: Uint8Array;
  notes: number;
  longWorks: number;
}

/** The last answer for each database. To look up every match by itself would take seconds in a large index. */
const lastKinds = new WeakMap<Db, { key: string; kinds: KindsOfChunks }>();

function kindsOfChunks(db: Db, filter: ReturnType<typeof filterOf>): KindsOfChunks {
  const key = `${contentVersion(db)} ${JSON.stringify(filter)}`;
  const known = lastKinds.get(db);
  if (known?.key === key) return known.kinds;
  const last = db.prepare('SELECT max(id) FROM kb_chunks').pluck().get() as number | null;
  // Without a folder the index on mounts and kinds has everything.
  const chunks = filter.folder
    ? `SELECT c.id FROM kb_docs d JOIN kb_chunks c ON c.doc_id = d.doc_id WHERE d.doc_kind = @wanted AND ${DOC_FILTER}`
    : `SELECT id FROM kb_chunks WHERE mount_id IN (SELECT value FROM json_each(@mounts)) AND doc_kind = @wanted
       AND (@kind IS NULL OR doc_kind = @kind) AND @folder IS NULL`;
  const ids = db.prepare(chunks).pluck();
  const notes = ids.all({ ...filter, wanted: 'note' }) as number[];
  const longWorks = ids.all({ ...filter, wanted: 'long_work' }) as number[];
  const kinds: KindsOfChunks = {
    of: new Uint8Array((last ?? 0) + 1),
    notes: notes.length,
    longWorks: longWorks.length,
  };
  for (const id of notes) kinds.of[id] = NOTE;
  for (const id of longWorks) kinds.of[id] = LONG_WORK;
  lastKinds.set(db, { key, kinds });
  return kinds;
}
