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
  extractQueryCore,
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
  if (chunks.length === 0) return [];
  const terms = extractSearchTermsV2(query);
  const phrase = extractQueryCore(query);
  const matches = scoreMatches(db, terms, phrase, rankChunks(db, terms, chunks, limit * 4));
  if (matches.length > 0) return pickHits(matches, terms, phrase, limit);
  const normalizedQuery = normalizeTextV2(query);
  if (normalizedQuery.length < 2) return [];
  const wanted = terms[0] ?? normalizedQuery;
  return pickHits(findSubstring(db, wanted, chunks, limit * 2), [], wanted, limit);
}

/**
 * The best matches of each kind, so that many notes cannot hide a long work. Words that most passages contain count for
 * nothing in the ranking but take most of its time, so they are searched only when the others find too little.
 */
function rankChunks(db: Db, terms: readonly string[], chunks: readonly SearchedChunks[], most: number): Ranked[] {
  const distinctive = distinctiveOf(db, terms);
  return chunks.flatMap((ofKind) => {
    const ranked = rankMatches(db, distinctive, ofKind, most);
    const isEnough = ranked.length === Math.min(most, ofKind.count) || distinctive.length === terms.length;
    return isEnough ? ranked : rankMatches(db, terms, ofKind, most);
  });
}

/** The words that are in at most half of all passages. For others bm25 gives no points. */
function distinctiveOf(db: Db, terms: readonly string[]): string[] {
  db.exec('CREATE VIRTUAL TABLE IF NOT EXISTS temp.kb_terms USING fts5vocab (main, kb_fts, row)');
  const passagesWith = db.prepare<[string], number>('SELECT doc FROM temp.kb_terms WHERE term = ?').pluck();
  const all = db.prepare('SELECT max(id) FROM kb_chunks').pluck().get() as number;
  return terms.filter((term) => (passagesWith.get(term) ?? 0) <= all / 2);
}

type Ranked = [chunkId: number, rank: number];

/** The best matches. Only chunks that are searched are ranked, and only the best of them sorted. */
function rankMatches(db: Db, terms: readonly string[], { marks }: SearchedChunks, most: number): Ranked[] {
  const expression = buildFtsMatchExpression(terms);
  if (!expression) return [];
  return db
    .prepare<[object], Ranked>(
      `SELECT rowid, rank FROM kb_fts WHERE kb_fts MATCH @expression AND substr(@marks, rowid + 1, 1) = x'01'
       ORDER BY rank, rowid LIMIT @most`,
    )
    .raw()
    .all({ expression, marks, most });
}

type Match = ChunkRow & { score: number };

/** Whoever knows a name or a line by heart finds the passage that holds it, also among many notes with parts of it. */
function scoreMatches(db: Db, terms: readonly string[], phrase: string, ranked: readonly Ranked[]): Match[] {
  const ranks = new Map(ranked);
  return readChunks(db, [...ranks.keys()]).map((row) => {
    const tags = parseJsonStringArray(row.tags);
    const names = normalizeTextV2([row.title, row.relPath, ...tags].join(' '));
    const count = (text: string) => terms.filter((term) => text.includes(term)).length;
    const score =
      2.2 * count(row.searchText) +
      4 * count(names) +
      clamp(-ranks.get(row.id)!, 0, 14) +
      (row.searchText.includes(phrase) ? 14 : 0) +
      (row.docKind === 'note' ? 14 : 0);
    return { score, ...row };
  });
}

/** Passages that hold a word as it was typed, for when the index has none of the words. */
function findSubstring(db: Db, wanted: string, chunks: readonly SearchedChunks[], most: number): Match[] {
  // Every pair of Chinese characters is in the index; without one all texts have to be read.
  const pairs = [...hanPairs(wanted)].map((pair) => `"${pair}"`).join(' AND ');
  const holding = db
    .prepare<[object], number>(
      pairs
        ? `SELECT c.id FROM kb_fts f CROSS JOIN kb_chunks c ON c.id = f.rowid
           WHERE f.kb_fts MATCH @pairs AND instr(c.search_text, @wanted) > 0 ORDER BY c.id`
        : 'SELECT id FROM kb_chunks WHERE instr(search_text, @wanted) > 0 ORDER BY id',
    )
    .pluck();
  const found = chunks.map(({ marks, count }) => ({ marks, most: Math.min(most, count), ids: [] as number[] }));
  for (const id of holding.iterate({ pairs, wanted })) {
    const ofKind = found.find(({ marks }) => marks[id] === 1);
    if (ofKind && ofKind.ids.length < ofKind.most) ofKind.ids.push(id);
    if (found.every(({ ids, most }) => ids.length === most)) break;
  }
  const ids = found.flatMap((ofKind) => ofKind.ids).slice(0, most);
  return readChunks(db, ids).map((row) => ({ score: row.docKind === 'note' ? 16 : 4, ...row }));
}

/** The best matches, of which each document gives only a few. */
function pickHits(matches: Match[], terms: readonly string[], phrase: string, limit: number): KbSearchHit[] {
  const { compare } = new Intl.Collator('zh-CN');
  const taken = new Map<string, number>();
  return matches
    .sort((a, b) => b.score - a.score || compare(a.relPath, b.relPath))
    .filter(({ docId, docKind }) => {
      const before = taken.get(docId) ?? 0;
      taken.set(docId, before + 1);
      return before < MAX_HITS[docKind];
    })
    .slice(0, limit)
    .map((match) => toHit(match, terms, phrase));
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

function toHit(match: Match, terms: readonly string[], phrase: string): KbSearchHit {
  const { id: _, chunkId, chapterTitle, text, searchText: __, tags, score, ...found } = match;
  return {
    hitId: `kb:${chunkId}`,
    ...found,
    ...(chapterTitle && { chapterTitle }),
    snippet: buildExcerptSnippet(text, terms, phrase),
    score,
    tags: parseJsonStringArray(tags),
  };
}

/** The chunks of one kind that are searched. */
interface SearchedChunks {
  count: number;
  /** One byte for each chunk id: 1 for those that are searched. */
  marks: Buffer;
}

/** The last answer for each database. To look up every match by itself would take seconds in a large index. */
const lastChunks = new WeakMap<Db, { key: string; chunks: SearchedChunks[] }>();

/** Notes before long works. A kind of which nothing is searched is left out. */
function chunksToSearch(db: Db, filter: ReturnType<typeof filterOf>): SearchedChunks[] {
  const key = `${contentVersion(db)} ${JSON.stringify(filter)}`;
  const known = lastChunks.get(db);
  if (known?.key === key) return known.chunks;
  // Without a folder the index on mounts and kinds has everything.
  const idsOf = db
    .prepare<[object], number>(
      filter.folder
        ? `SELECT c.id FROM kb_docs d JOIN kb_chunks c ON c.doc_id = d.doc_id WHERE d.doc_kind = @wanted AND ${DOC_FILTER}`
        : `SELECT id FROM kb_chunks WHERE mount_id IN (SELECT value FROM json_each(@mounts)) AND doc_kind = @wanted
           AND (@kind IS NULL OR doc_kind = @kind)`,
    )
    .pluck();
  const last = db.prepare<[], number | null>('SELECT max(id) FROM kb_chunks').pluck().get() ?? 0;
  const chunks = ['note', 'long_work'].map((wanted) => {
    const ids = idsOf.all({ ...filter, wanted });
    const marks = Buffer.alloc(last + 1);
    for (const id of ids) marks[id] = 1;
    return { marks, count: ids.length };
  });
  const searched = chunks.filter(({ count }) => count > 0);
  lastChunks.set(db, { key, chunks: searched });
  return searched;
}
