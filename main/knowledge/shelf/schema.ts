/*
 * Defines the tables of the local shelf and opens the database with them. A work has volumes, and
 * a volume has numbered paragraphs, which are read back as text, and passages, which cover a run
 * of those numbers and serve the search. Local search joins `passage_fts` to `passages` by rowid
 * and `id`, so code that fills the two must give both rows the same number.
 */
import { RebuildableDatabase } from '../sqlite';

/**
 * No foreign keys are declared, so deleting a work removes nothing from the other tables by
 * itself.
 */
const LOCAL_SHELF_SCHEMA_SQL = `
CREATE TABLE IF NOT EXISTS works (
  work_id TEXT PRIMARY KEY,
  title TEXT NOT NULL,
  author TEXT NOT NULL DEFAULT '',
  source_format TEXT NOT NULL,
  chapter_count INTEGER NOT NULL DEFAULT 0,
  paragraph_count INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS volumes (
  volume_id TEXT PRIMARY KEY,
  work_id TEXT NOT NULL,
  title TEXT NOT NULL,
  sort_order INTEGER NOT NULL DEFAULT 0,
  paragraph_count INTEGER NOT NULL DEFAULT 0
);
CREATE TABLE IF NOT EXISTS paragraphs (
  work_id TEXT NOT NULL,
  volume_id TEXT NOT NULL,
  ordinal INTEGER NOT NULL,
  chapter_title TEXT NOT NULL DEFAULT '',
  text TEXT NOT NULL,
  PRIMARY KEY (work_id, volume_id, ordinal)
);
CREATE INDEX IF NOT EXISTS idx_paragraphs_range ON paragraphs (work_id, volume_id, ordinal);
CREATE TABLE IF NOT EXISTS passages (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  passage_id TEXT NOT NULL UNIQUE,
  work_id TEXT NOT NULL,
  volume_id TEXT NOT NULL,
  chapter_title TEXT NOT NULL DEFAULT '',
  start_ordinal INTEGER NOT NULL,
  end_ordinal INTEGER NOT NULL,
  text TEXT NOT NULL,
  search_text TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_passages_work ON passages (work_id, volume_id);
CREATE VIRTUAL TABLE IF NOT EXISTS passage_fts USING fts5 (
  passage_id UNINDEXED, work_id UNINDEXED, title_tokens, body_tokens, tokenize = 'unicode61 remove_diacritics 0'
);`;

/**
 * `IF NOT EXISTS` lets the statements run on a file that has the tables already; they do not alter
 * those.
 */
export const openShelf = (path: string) =>
  new RebuildableDatabase(path, { name: '本地参考书数据库', prepare: (db) => db.exec(LOCAL_SHELF_SCHEMA_SQL) });
