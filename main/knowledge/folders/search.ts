import type {
  KbDocFilter,
  KbDocFormat,
  KbDocKind,
  KbMountStatus,
  KbSearchHit,
  KbSearchResult,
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
import { activeIds, clamp, DOC_FILTER, filterOf } from './tree';

const DEFAULT_SEARCH_LIMIT = 15;
const MAX_SEARCH_LIMIT = 40;
const MAX_HITS: Record<KbDocKind, number> = { note: 1, long_work: 2 };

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
  const chunks = chunksToSearch(db, filterOf(mountIds, filter));
  const terms = extractSearchTermsV2(query);
  const hits = scoredHits(db, terms, rankChunks(db, terms, chunks, limit * 4));
  return pickHits(hits.length > 0 ? hits : substringHits(db, terms, normalizeTextV2(query), chunks, limit * 2), limit);
}

/**
 * The best matches of each kind, so that many notes cannot hide a long work. Words that most passages contain count for
 * nothing in the ranking but take most of its time, so they are searched only when the others find too little.
 */
function rankChunks(db: Db, terms: readonly string[], chunks: SearchedChunks, most: number): Map<number, number> {
  const distinctive = terms.filter((term) => !isEverywhere(db, term));
  const wanted = Math.min(most, chunks.count.note) + Math.min(most, chunks.count.long_work);
  const ranks = rankMatches(db, distinctive, chunks, most);
  return ranks.size === wanted || distinctive.length === terms.length ? ranks : rankMatches(db, terms, chunks, most);
}

/** Whether a word is in more than half of all passages, for which bm25 gives no points. */
function isEverywhere(db: Db, term: string): boolean {
  db.exec('CREATE VIRTUAL TABLE IF NOT EXISTS temp.kb_terms USING fts5vocab (main, kb_fts, row)');
  const passages = db.prepare('SELECT doc FROM temp.kb_terms WHERE term = ?').pluck().get(term) as number | undefined;
  const all = db.prepare('SELECT max(id) FROM kb_chunks').pluck().get() as number;
  return (passages ?? 0) > all / 2;
}

function rankMatches(db: Db, terms: readonly string[], chunks: SearchedChunks, most: number): Map<number, number> {
  const ranks = new Map<number, number>();
  const left = { note: Math.min(most, chunks.count.note), long_work: Math.min(most, chunks.count.long_work) };
  const expression = buildFtsMatchExpression(terms);
  if (!expression || left.note + left.long_work === 0) return ranks;
  // Ranking happens inside the index. Joined are only the rows that are read in the end.
  const ranked = db.prepare('SELECT rowid, rank FROM kb_fts WHERE kb_fts MATCH ? ORDER BY rank').raw();
  for (const [id, rank] of ranked.iterate(expression) as Iterable<[number, number]>) {
    const kind = chunks.kindOf(id);
    if (!kind || left[kind] === 0) continue;
    ranks.set(id, rank);
    left[kind]--;
    if (left.note + left.long_work === 0) break;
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
  chunks: SearchedChunks,
  most: number,
): KbSearchHit[] {
  const wanted = terms[0] ?? normalizedQuery;
  if (normalizedQuery.length < 2 || chunks.count.note + chunks.count.long_work === 0) return [];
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
  const found: Record<KbDocKind, number[]> = { note: [], long_work: [] };
  const hasAll = (kind: KbDocKind) => found[kind].length === Math.min(most, chunks.count[kind]);
  for (const id of rows as Iterable<number>) {
    const kind = chunks.kindOf(id);
    if (kind && found[kind].length < most) found[kind].push(id);
    if (hasAll('note') && hasAll('long_work')) break;
  }
  const ids = [...found.note, ...found.long_work].slice(0, most);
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

interface SearchedChunks {
  /** Undefined for chunks outside of what is searched. */
  kindOf(id: number): KbDocKind | undefined;
  count: Record<KbDocKind, number>;
}

/** The last answer for each database. To look up every match by itself would take seconds in a large index. */
const lastChunks = new WeakMap<Db, { key: string; chunks: SearchedChunks }>();

function chunksToSearch(db: Db, filter: ReturnType<typeof filterOf>): SearchedChunks {
  const key = `${contentVersion(db)} ${JSON.stringify(filter)}`;
  const known = lastChunks.get(db);
  if (known?.key === key) return known.chunks;
  // Without a folder the index on mounts and kinds has everything.
  const sql = filter.folder
    ? `SELECT c.id FROM kb_docs d JOIN kb_chunks c ON c.doc_id = d.doc_id WHERE d.doc_kind = @wanted AND ${DOC_FILTER}`
    : `SELECT id FROM kb_chunks WHERE mount_id IN (SELECT value FROM json_each(@mounts)) AND doc_kind = @wanted
       AND (@kind IS NULL OR doc_kind = @kind) AND @folder IS NULL`;
  const idsOf = (wanted: KbDocKind) =>
    db
      .prepare(sql)
      .pluck()
      .all({ ...filter, wanted }) as number[];
  const [notes, longWorks] = [idsOf('note'), idsOf('long_work')];
  const last = db.prepare('SELECT max(id) FROM kb_chunks').pluck().get() as number | null;
  const kinds = new Uint8Array((last ?? 0) + 1);
  for (const id of notes) kinds[id] = 1;
  for (const id of longWorks) kinds[id] = 2;
  const names = [undefined, 'note', 'long_work'] as const;
  const chunks: SearchedChunks = {
    kindOf: (id) => names[kinds[id] ?? 0],
    count: { note: notes.length, long_work: longWorks.length },
  };
  lastChunks.set(db, { key, chunks });
  return chunks;
}
