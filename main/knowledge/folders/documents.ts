/*
 * Writes and deletes what is indexed of mounted files. A document has one row in `kb_docs` and its
 * content in `kb_paragraphs`, `kb_chunks` and the search index `kb_fts`, whose rows share their
 * rowids with the chunks. Each exported function that writes does so in one immediate transaction,
 * so that a document is never left half replaced. Inside it the order counts, since some rows can
 * be found only through others.
 */
import { createHash, randomUUID } from 'node:crypto';
import type { ParsedKbDoc } from '../parsing/knowledge-file';
import type { PassageChunk } from '../passages';
import type { Db } from '../sqlite';

/** How a file looked when it was indexed. */
export interface KbDocFingerprint {
  /**
   * Made from the mount's id and `relPath` alone: a file keeps it when its content changes and
   * gets another when it is moved or renamed.
   */
  docId: string;
  relPath: string;
  mtimeMs: number;
  size: number;
  sha256: string;
}

/** A document whose chunks are all made, so that writing it takes as little time as possible. */
export type ReadyKbDoc = Omit<ParsedKbDoc, 'chunks'> & { chunks: readonly PassageChunk[] };

/** The same for a file through every indexing. */
const makeStableKbDocId = (mountId: string, relPath: string) =>
  `kbd_${createHash('sha256').update(`${mountId}\0${relPath}`).digest('hex').slice(0, 16)}`;

/**
 * Keyed by relative path, so that a file found in the folder can be compared with its last
 * indexing. Rows are returned as they come, so the aliases in the query must match the fields of
 * `KbDocFingerprint`. The map is empty when nothing is indexed.
 */
export function loadDocFingerprintsByMount(db: Db, mountId: string): Map<string, KbDocFingerprint> {
  const rows = db
    .prepare<[string], KbDocFingerprint>(
      `SELECT doc_id AS docId, rel_path AS relPath, mtime_ms AS mtimeMs, size, sha256 FROM kb_docs WHERE mount_id = ?`,
    )
    .all(mountId);
  return new Map(rows.map((row) => [row.relPath, row]));
}

/**
 * `upsertDoc` names its parameters but not its columns, so their order must remain that of the
 * table. On conflict it leaves out `mount_id` and `rel_path`, which cannot differ because the id
 * is derived from them.
 */
function prepare(db: Db) {
  return {
    mountExists: db.prepare<[string]>('SELECT 1 FROM kb_mounts WHERE mount_id = ?'),
    // Only by their rowids can index rows be found without reading all of them.
    deleteFts: db.prepare<[string]>('DELETE FROM kb_fts WHERE rowid IN (SELECT id FROM kb_chunks WHERE doc_id = ?)'),
    deleteChunks: db.prepare<[string]>('DELETE FROM kb_chunks WHERE doc_id = ?'),
    deleteParagraphs: db.prepare<[string]>('DELETE FROM kb_paragraphs WHERE doc_id = ?'),
    deleteDoc: db.prepare<[string]>('DELETE FROM kb_docs WHERE doc_id = ?'),
    upsertDoc: db.prepare(
      `INSERT INTO kb_docs VALUES (@docId, @mountId, @relPath, @folderPath, @title, @format, @docKind, @charCount,
         @paragraphCount, @mtimeMs, @size, @sha256, @tags, @aliases, @headings, @fullText, @updatedAt)
       ON CONFLICT (doc_id) DO UPDATE SET folder_path = excluded.folder_path, title = excluded.title,
         format = excluded.format, doc_kind = excluded.doc_kind, char_count = excluded.char_count,
         paragraph_count = excluded.paragraph_count, mtime_ms = excluded.mtime_ms, size = excluded.size,
         sha256 = excluded.sha256, tags_json = excluded.tags_json, aliases_json = excluded.aliases_json,
         headings_json = excluded.headings_json, full_text = excluded.full_text, updated_at = excluded.updated_at`,
    ),
    insertParagraph: db.prepare('INSERT INTO kb_paragraphs VALUES (?, ?, ?, ?)'),
    insertChunk: db.prepare(
      `INSERT INTO kb_chunks (chunk_id, doc_id, mount_id, doc_kind, chapter_title, start_ordinal, end_ordinal, text, search_text)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    ),
    insertFts: db.prepare(
      `INSERT INTO kb_fts (rowid, chunk_id, doc_id, mount_id, doc_kind, title_tokens, body_tokens)
       VALUES (?, ?, ?, ?, ?, ?, ?)`,
    ),
  };
}

/**
 * Statements belong to one connection. The weak map lets them go together with it.
 */
const statements = new WeakMap<Db, ReturnType<typeof prepare>>();
/**
 * Prepares on first use, so the tables must exist by then.
 */
function statementsOf(db: Db) {
  const known = statements.get(db) ?? prepare(db);
  statements.set(db, known);
  return known;
}

/** Writes documents, all or none. Documents of a mount that was removed meanwhile are dropped. Returns their ids. */
export function upsertParsedKbDocsBatch(db: Db, mountId: string, docs: readonly ReadyKbDoc[]): string[] {
  // With nothing to write, no write lock is taken.
  if (docs.length === 0) return [];
  const { mountExists, upsertDoc, insertParagraph, insertChunk, insertFts } = statementsOf(db);
  const updatedAt = new Date().toISOString();
  const write = (doc: ReadyKbDoc): string => {
    const docId = makeStableKbDocId(mountId, doc.relPath);
    const { docKind, paragraphs, chunks, tags, aliases, headings, ...fields } = doc;
    // Chunks get new ids each time, so without this the old ones would stay beside the new. The
    // row in `kb_docs` is kept and updated below.
    deleteContent(db, docId);
    // The lists are stored as JSON text, since SQLite cannot bind arrays.
    const [tagsJson, aliasesJson, headingsJson] = [tags, aliases, headings].map((list) => JSON.stringify(list));
    const lists = { tags: tagsJson, aliases: aliasesJson, headings: headingsJson };
    upsertDoc.run({ ...fields, ...lists, docId, mountId, docKind, updatedAt });
    for (const { ordinal, chapterTitle, text } of paragraphs) insertParagraph.run(docId, ordinal, chapterTitle, text);
    for (const chunk of chunks) {
      const { chapterTitle, startOrdinal, endOrdinal, text, searchText } = chunk;
      // Paragraphs 3 to 5 give an id ending in `_3_5_` and six random characters, which keep
      // chunks with the same range apart.
      const chunkId = `${docId}_${startOrdinal}_${endOrdinal}_${randomUUID().slice(0, 6)}`;
      const owner = [chunkId, docId, mountId, docKind];
      const row = insertChunk.run(...owner, chapterTitle, startOrdinal, endOrdinal, text, searchText);
      // The search row takes the rowid of its chunk. `deleteFts` relies on this, and without it
      // old entries could not be found.
      insertFts.run(row.lastInsertRowid, ...owner, chunk.titleTokens, chunk.bodyTokens);
    }
    return docId;
  };
  // The mount is looked up inside the transaction, so it cannot vanish between the check and the
  // writing. `immediate` takes the write lock at the start, not at the first write.
  return db.transaction(() => (mountExists.get(mountId) ? docs.map(write) : [])).immediate();
}

/**
 * Deletes documents with their content, all or none. Ids that are not there are passed over.
 */
export function deleteKbDocsByIds(db: Db, docIds: readonly string[]): void {
  if (docIds.length === 0) return;
  db.transaction(() => {
    for (const docId of docIds) {
      deleteContent(db, docId);
      statementsOf(db).deleteDoc.run(docId);
    }
  }).immediate();
}

/** Deletes a mount with everything that was indexed of it. Returns the number of mounts deleted. */
export function deleteMountFromDbTx(db: Db, mountId: string): number {
  return db
    .transaction(() => {
      // Search rows are found through the chunks and paragraphs through the documents, so each
      // goes before the rows that lead to it.
      db.prepare('DELETE FROM kb_fts WHERE rowid IN (SELECT id FROM kb_chunks WHERE mount_id = ?)').run(mountId);
      db.prepare('DELETE FROM kb_chunks WHERE mount_id = ?').run(mountId);
      db.prepare('DELETE FROM kb_paragraphs WHERE doc_id IN (SELECT doc_id FROM kb_docs WHERE mount_id = ?)').run(
        mountId,
      );
      db.prepare('DELETE FROM kb_docs WHERE mount_id = ?').run(mountId);
      // Counts this last statement alone: 0 when there was no such mount, whatever was deleted
      // before.
      return db.prepare('DELETE FROM kb_mounts WHERE mount_id = ?').run(mountId).changes;
    })
    .immediate();
}

/** The rows of the search index go first, because they are found through the chunks. */
function deleteContent(db: Db, docId: string): void {
  // The row in `kb_docs` is left to the callers, which also provide the transaction.
  const { deleteFts, deleteChunks, deleteParagraphs } = statementsOf(db);
  deleteFts.run(docId);
  deleteChunks.run(docId);
  deleteParagraphs.run(docId);
}
