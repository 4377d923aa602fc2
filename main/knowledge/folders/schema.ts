/*
 * Defines the tables of the knowledge index and brings an older database up to date when it is
 * prepared. Documents, paragraphs and chunks hang on their mount by cascading foreign keys; the
 * full-text table has none, so deleting a chunk does not remove its entry there. The search joins
 * that table's rowid to the chunk's id, so the two must stay equal.
 */
import { attempt } from '../../attempt';
import { type Db, RebuildableDatabase } from '../sqlite';

/** Mounted folders and what is in their files. The folders are recorded nowhere else. */
const SCHEMA = `
CREATE TABLE IF NOT EXISTS kb_mounts (
  mount_id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  root_path TEXT NOT NULL UNIQUE,
  root_identity TEXT NOT NULL DEFAULT '',
  enabled_by_default INTEGER NOT NULL DEFAULT 0,
  book_scopes_json TEXT NOT NULL DEFAULT '{}',
  created_at TEXT NOT NULL,
  last_synced_at TEXT,
  last_error TEXT
);
CREATE TABLE IF NOT EXISTS kb_docs (
  doc_id TEXT PRIMARY KEY,
  mount_id TEXT NOT NULL REFERENCES kb_mounts (mount_id) ON DELETE CASCADE,
  rel_path TEXT NOT NULL,
  folder_path TEXT NOT NULL DEFAULT '',
  title TEXT NOT NULL,
  format TEXT NOT NULL,
  doc_kind TEXT NOT NULL,
  char_count INTEGER NOT NULL DEFAULT 0,
  paragraph_count INTEGER NOT NULL DEFAULT 0,
  mtime_ms REAL NOT NULL DEFAULT 0,
  size INTEGER NOT NULL DEFAULT 0,
  sha256 TEXT NOT NULL DEFAULT '',
  tags_json TEXT NOT NULL DEFAULT '[]',
  aliases_json TEXT NOT NULL DEFAULT '[]',
  headings_json TEXT NOT NULL DEFAULT '[]',
  full_text TEXT NOT NULL DEFAULT '',
  updated_at TEXT NOT NULL,
  UNIQUE (mount_id, rel_path)
);
CREATE INDEX IF NOT EXISTS idx_kb_docs_mount ON kb_docs (mount_id, doc_kind, folder_path);
CREATE TABLE IF NOT EXISTS kb_paragraphs (
  doc_id TEXT NOT NULL REFERENCES kb_docs (doc_id) ON DELETE CASCADE,
  ordinal INTEGER NOT NULL,
  chapter_title TEXT NOT NULL DEFAULT '',
  text TEXT NOT NULL,
  PRIMARY KEY (doc_id, ordinal)
);
CREATE TABLE IF NOT EXISTS kb_chunks (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  chunk_id TEXT NOT NULL UNIQUE,
  doc_id TEXT NOT NULL REFERENCES kb_docs (doc_id) ON DELETE CASCADE,
  mount_id TEXT NOT NULL REFERENCES kb_mounts (mount_id) ON DELETE CASCADE,
  doc_kind TEXT NOT NULL,
  chapter_title TEXT NOT NULL DEFAULT '',
  start_ordinal INTEGER NOT NULL,
  end_ordinal INTEGER NOT NULL,
  text TEXT NOT NULL,
  search_text TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_kb_chunks_doc ON kb_chunks (doc_id);
CREATE INDEX IF NOT EXISTS idx_kb_chunks_mount ON kb_chunks (mount_id, doc_kind);
CREATE VIRTUAL TABLE IF NOT EXISTS kb_fts USING fts5 (
  chunk_id UNINDEXED, doc_id UNINDEXED, mount_id UNINDEXED, doc_kind UNINDEXED, title_tokens, body_tokens,
  tokenize = 'unicode61 remove_diacritics 0'
);`;

export const openKbIndex = (path: string) =>
  new RebuildableDatabase(path, {
    name: '本地参考书架索引库',
    prepare(db) {
      // Must come first: the steps after it read and change these tables. It can run on a filled
      // database, because existing tables are left as they are.
      db.exec(SCHEMA);
      ensureKbSchemaMigrations(db);
      // A full disk must not keep anybody from searching.
      attempt(() => forgetEmbeddedFiles(db));
    },
  });

function ensureKbSchemaMigrations(db: Db): void {
  // For the same reason a new column in the schema does not reach an old table and has to be added
  // here. A new table already has it.
  const columns = db.pragma('table_info(kb_mounts)') as { name: string }[];
  if (columns.some(({ name }) => name === 'root_identity')) return;
  // SQLite adds a NOT NULL column only with a default that is not null.
  db.exec("ALTER TABLE kb_mounts ADD COLUMN root_identity TEXT NOT NULL DEFAULT ''");
}

/** Once, notes were indexed with the codes of the pictures inside of them. The next sync reads these notes again. */
function forgetEmbeddedFiles(db: Db): void {
  // SQLite starts a database at 0, so a new one passes through here once too and finds no rows.
  if (db.pragma('user_version', { simple: true }) !== 0) return;
  // No real file has a size of -1, so the stored size cannot match the one on disk.
  db.exec(`
    UPDATE kb_docs SET size = -1 WHERE format = 'md' AND EXISTS (
      SELECT 1 FROM kb_paragraphs WHERE doc_id = kb_docs.doc_id AND instr(text, ';base64,')
    )`);
  // Set only after the update: if that fails, the version stays 0 and the work is tried again at
  // the next preparation.
  db.pragma('user_version = 1');
}
