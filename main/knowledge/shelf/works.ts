import { randomUUID } from 'node:crypto';
import type { ReferenceWork } from '#shared/records/reference';
import { takeTurns } from '../../turns';
import { parseReferenceFile } from '../parsing/reference-file';
import type { ParsedReferenceWork, ParsedVolume } from '../parsing/volumes';
import { type PassageChunk, passageChunks } from '../passages';
import { type Db, giveRoomBack, type RebuildableDatabase } from '../sqlite';
import { openShelf } from './schema';

/** Puts works on the shelf and takes them off. `ReferenceShelf` reads them, over a connection of its own. */
export class ImportedWorks {
  readonly #database: RebuildableDatabase;

  constructor(path: string) {
    this.#database = openShelf(path);
  }

  async importFile(path: string): Promise<ReferenceWork> {
    const work = await parseReferenceFile(path);
    return this.#database.use((db) => insertWork(db, work));
  }

  /** Returns whether there was such a work. */
  deleteWork(workId: string): boolean {
    const deleted = this.#database.use((db) =>
      db
        .transaction(() => {
          db.prepare('DELETE FROM passage_fts WHERE rowid IN (SELECT id FROM passages WHERE work_id = ?)').run(workId);
          for (const table of ['passages', 'paragraphs', 'volumes']) {
            db.prepare(`DELETE FROM ${table} WHERE work_id = ?`).run(workId);
          }
          return db.prepare('DELETE FROM works WHERE work_id = ?').run(workId).changes > 0;
        })
        .immediate(),
    );
    this.#database.use((db) => giveRoomBack(db, 'passage_fts'));
    return deleted;
  }

  /** Puts a damaged shelf aside and begins with an empty one. */
  setAside(): void {
    this.#database.setAside();
  }

  close(): void {
    this.#database.close();
  }
}

/** Puts a work on the shelf, whole or not at all. Others are served while it is made searchable. */
async function insertWork(db: Db, work: ParsedReferenceWork): Promise<ReferenceWork> {
  const { title, author, sourceFormat, chapterCount, paragraphCount } = work;
  const volumes: { volume: ParsedVolume; chunks: PassageChunk[] }[] = [];
  const turn = takeTurns();
  for (const volume of work.volumes) {
    const chunks: PassageChunk[] = [];
    for (const chunk of passageChunks(title, volume.title, volume.paragraphs)) {
      chunks.push(chunk);
      await turn();
    }
    volumes.push({ volume, chunks });
  }

  const workId = `ref_${randomUUID().slice(0, 12)}`;
  const createdAt = new Date().toISOString();
  const insertVolume = db.prepare('INSERT INTO volumes VALUES (?, ?, ?, ?, ?)');
  const insertParagraph = db.prepare('INSERT INTO paragraphs VALUES (?, ?, ?, ?, ?)');
  const insertPassage = db.prepare(
    `INSERT INTO passages (passage_id, work_id, volume_id, chapter_title, start_ordinal, end_ordinal, text, search_text)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
  );
  const insertFts = db.prepare(
    'INSERT INTO passage_fts (rowid, passage_id, work_id, title_tokens, body_tokens) VALUES (?, ?, ?, ?, ?)',
  );
  db.transaction(() => {
    db.prepare('INSERT INTO works VALUES (?, ?, ?, ?, ?, ?, ?)').run(
      workId,
      title,
      author,
      sourceFormat,
      chapterCount,
      paragraphCount,
      createdAt,
    );
    for (const { volume, chunks } of volumes) {
      const volumeId = `${workId}_${volume.volumeId}`;
      insertVolume.run(volumeId, workId, volume.title, volume.sortOrder, volume.paragraphs.length);
      for (const { ordinal, chapterTitle, text } of volume.paragraphs) {
        insertParagraph.run(workId, volumeId, ordinal, chapterTitle, text);
      }
      for (const chunk of chunks) {
        const { chapterTitle, startOrdinal, endOrdinal, text, searchText } = chunk;
        const passageId = `${volumeId}_${startOrdinal}_${endOrdinal}_${randomUUID().slice(0, 6)}`;
        const place = [chapterTitle, startOrdinal, endOrdinal];
        const row = insertPassage.run(passageId, workId, volumeId, ...place, text, searchText);
        insertFts.run(row.lastInsertRowid, passageId, workId, chunk.titleTokens, chunk.bodyTokens);
      }
    }
  }).immediate();
  return { workId, title, author, sourceFormat, chapterCount, paragraphCount, createdAt, source: 'local' };
}
