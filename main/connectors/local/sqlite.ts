/*
 * Describes the tables of a connector's SQLite database and runs one query on it, giving back
 * values cut down to what fits into JSON. Both exported functions open the database through
 * openDatabaseOf, work synchronously and close it in a finally block, so the handle doesn't
 * outlive the call. The inspection reads the schema first and then describes the tables one by
 * one. The query is read row by row against a row limit and a byte budget. Both send their rows
 * through the same sanitizing helpers and differ there only in how much text a value may keep.
 */
import type Database from 'better-sqlite3';
import { withoutUndefined } from '#shared/values';
import { attempt } from '../../attempt';
import type { KbConnectorRecord } from '../records';
import { within } from './files';
import { openDatabaseOf } from './open-database';
import { validateReadOnlySql } from './sql-guard';

/**
 * Looks into databases of the writer's. A statement may run for ever, and nothing in the same process can stop it, so
 * both functions must be run in a process of their own.
 */

const MAX_SQL_ROWS = 50;
/**
 * Measured in bytes of JSON, not in characters: a Chinese character takes three bytes in UTF-8.
 */
const MAX_SQL_BYTES = 24_000;
const MAX_SQLITE_SAMPLE_TEXT_CHARS = 200;
const MAX_SQLITE_QUERY_TEXT_CHARS = 1000;
/** For a first row that would not fit otherwise. */
const TIGHT_TEXT_CHARS = 256;
const MAX_TABLES = 40;
const MAX_COUNTED_ROWS = 10_001;
const MAX_DEFINITION_CHARS = 600;
const MAX_COLUMN_NAMES = 64;

type Row = Record<string, unknown>;

export interface SqliteTable {
  name: string;
  type: 'table' | 'view' | 'fts5';
  sql?: string;
  columns: { name: string; type: string; notnull?: true; pk?: true }[];
  /** 10001 means more than 10000. */
  rowCount?: number;
  sampleRows: Row[];
}

export interface SqliteInspection {
  connectorId: string;
  relPath: string;
  tables: SqliteTable[];
}

export function inspectSqliteDatabase(connector: KbConnectorRecord, relPath?: string): SqliteInspection {
  const { db, relPosix } = openDatabaseOf(connector, relPath);
  try {
    const schema = db
      .prepare(
        "SELECT name, type, sql FROM sqlite_master WHERE type IN ('table', 'view') AND name NOT LIKE 'sqlite_%' ORDER BY type, name",
      )
      .all() as { name: string; type: 'table' | 'view'; sql: string | null }[];
    const isFts = ({ sql }: { sql: string | null }) => /\busing\s+fts5\b/i.test(sql ?? '');
    // An FTS5 table keeps its index in ordinary tables named after it. For `notes` these are
    // `notes_data`, `notes_idx`, `notes_content`, `notes_docsize` and `notes_config`, which would
    // only crowd the list.
    const shadows = schema
      .filter(isFts)
      .flatMap(({ name }) => ['data', 'idx', 'content', 'docsize', 'config'].map((part) => `${name}_${part}`));
    // Shadow tables go before the cut, so they don't use up the 40 places.
    const tables = schema
      .filter(({ name }) => !shadows.includes(name))
      .slice(0, MAX_TABLES)
      .map((table) => describeTable(db, { ...table, type: isFts(table) ? 'fts5' : table.type }));
    return { connectorId: connector.id, relPath: relPosix, tables };
  } finally {
    db.close();
  }
}

interface SqliteQueryResult {
  connectorId: string;
  relPath: string;
  columns: string[];
  rows: Row[];
  rowCount: number;
  truncated: boolean;
  byteSize: number;
}

/** Runs one query. It is read no further than its result may be long. */
export function querySqliteReadOnly(
  connector: KbConnectorRecord,
  sql: string,
  { relPath, limit = MAX_SQL_ROWS }: { relPath?: string; limit?: number } = {},
): SqliteQueryResult {
  const statement = validateReadOnlySql(sql);
  const most = within(limit, MAX_SQL_ROWS);
  const { db, relPosix } = openDatabaseOf(connector, relPath);
  const rows: Row[] = [];
  let columns: string[] = [];
  let byteSize = 64;
  let truncated = false;
  try {
    // Raw rows are arrays. As objects, two columns of the same name would already have become one.
    const query = db.prepare(statement).raw();
    const names = distinctNames(query.columns());
    for (const values of query.iterate() as Iterable<unknown[]>) {
      // Set on the row after the last permitted one. With a limit of 50, a result of exactly 50
      // rows ends the loop by itself and isn't called truncated, while a 51st row is read and
      // dropped.
      truncated = rows.length === most;
      if (truncated) break;
      const found = Object.fromEntries(names.map((name, at) => [name, values[at]]));
      const isFirst = rows.length === 0;
      // The column names are charged to the budget once, with the first row. A result without rows
      // therefore reports no columns.
      if (isFirst) {
        columns = names.slice(0, MAX_COLUMN_NAMES);
        byteSize += jsonBytes(columns);
      }
      let row = sanitizeSqliteRow(found, MAX_SQLITE_QUERY_TEXT_CHARS);
      // The extra byte is the comma between two rows in the JSON array.
      let size = jsonBytes(row) + (isFirst ? 0 : 1);
      truncated = byteSize + size > MAX_SQL_BYTES;
      // Only the first row gets a second try with shorter texts. It still counts as truncated, so
      // the loop ends after it.
      if (truncated && isFirst) {
        row = sanitizeSqliteRow(found, TIGHT_TEXT_CHARS);
        size = jsonBytes(row);
      }
      // Even the shortened first row may be too large, for example with very many columns. Then
      // the result has no rows but is marked as truncated.
      if (byteSize + size <= MAX_SQL_BYTES) {
        rows.push(row);
        byteSize += size;
      }
      if (truncated) break;
    }
  } finally {
    db.close();
  }
  return { connectorId: connector.id, relPath: relPosix, columns, rows, rowCount: rows.length, truncated, byteSize };
}

/** Joined tables often have a column of the same name. The second becomes `name:1`, as SQLite does it in subqueries. */
function distinctNames(columns: { name: string }[]): string[] {
  // Three columns `id` become `id`, `id:1` and `id:2`. Without this, Object.fromEntries would keep
  // only the last value.
  const names = columns.map(({ name }) => name);
  return names.map((name, at) => {
    const before = names.slice(0, at).filter((other) => other === name).length;
    return before > 0 ? `${name}:${before}` : name;
  });
}

function describeTable(
  db: Database.Database,
  { name, type, sql }: { name: string; type: SqliteTable['type']; sql: string | null },
): SqliteTable {
  const table = quoteSqliteIdent(name);
  // A statement without a result counts as an empty list, so one unreadable table doesn't spoil
  // the whole inspection.
  const all = (statement: string) => attempt(() => db.prepare(statement).all() as Row[]) ?? [];
  // The inner LIMIT stops the count early in a huge table. Views get no count, because that could
  // mean running their whole query.
  const [counted] =
    type === 'view' ? [] : all(`SELECT count(*) AS n FROM (SELECT 1 FROM ${table} LIMIT ${MAX_COUNTED_ROWS})`);
  return withoutUndefined({
    name,
    type,
    sql: sql?.slice(0, MAX_DEFINITION_CHARS),
    columns: all(`PRAGMA table_info(${table})`).map((column) =>
      withoutUndefined({
        name: String(column.name),
        type: String(column.type ?? ''),
        notnull: Number(column.notnull) > 0 || undefined,
        pk: Number(column.pk) > 0 || undefined,
      }),
    ),
    rowCount: counted && Number(counted.n),
    sampleRows: all(`SELECT * FROM ${table} LIMIT 2`).map((row) =>
      sanitizeSqliteRow(row, MAX_SQLITE_SAMPLE_TEXT_CHARS),
    ),
  });
}

const quoteSqliteIdent = (name: string) => `"${name.replaceAll('"', '""')}"`;

const sanitizeSqliteRow = (row: Row, maxChars: number): Row =>
  Object.fromEntries(Object.entries(row).map(([column, value]) => [column, sanitizeSqliteValue(value, maxChars)]));

function sanitizeSqliteValue(value: unknown, maxChars: number): unknown {
  if (value === null || typeof value === 'number') return value;
  // 9007199254740991 still becomes a number; anything larger becomes a string, as it would lose
  // digits. JSON.stringify throws on a bigint, so none may be left.
  if (typeof value === 'bigint') return Number.isSafeInteger(Number(value)) ? Number(value) : String(value);
  if (Buffer.isBuffer(value)) return `<BLOB ${value.length} bytes>`;
  const text = String(value);
  return text.length > maxChars ? `${text.slice(0, maxChars)}…` : text;
}

const jsonBytes = (value: unknown) => Buffer.byteLength(JSON.stringify(value));
