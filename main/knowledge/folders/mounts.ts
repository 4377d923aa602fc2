/*
 * Keeps the mounted folders in kb_mounts and reports their state for a given book. Rows become
 * records through one converter; a folder is added by upsert, and settings are changed by update,
 * for one mount or for many in one transaction. A status joins a record with its enablement for
 * the book, its counts and whether a sync is running, and leaves out the root identity. The counts
 * are shared between calls, one entry for each database handle, and hold only while the content
 * version stays the same.
 */
import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import type { KbMountStatus } from '#shared/records/knowledge';
import { trimmedText } from '#shared/values';
import { attempt } from '../../attempt';
import {
  type BookKey,
  cleanBookScopes,
  computePathIdentity,
  enablementOf,
  resolveMountRootReadOnly,
  type Source,
  withChoice,
} from '../../sources';
import type { Db } from '../sqlite';

/** A mounted folder. Its identity never leaves the back end. */
export interface KbMountRecord extends Source {
  id: string;
  rootPath: string;
  /** Empty where the file system has none. */
  rootIdentity: string;
  /**
   * ISO text in UTC, so sorting this column as text sorts by time.
   */
  createdAt: string;
  /**
   * Null in a new record. Neither the upsert nor the update here writes this or the last error.
   */
  lastSyncedAt: string | null;
  lastError: string | null;
}

interface MountRow {
  mount_id: string;
  name: string;
  root_path: string;
  root_identity: string | null;
  /**
   * SQLite has no boolean type: 1 reads as on, every other number as off.
   */
  enabled_by_default: number;
  book_scopes_json: string;
  created_at: string;
  last_synced_at: string | null;
  last_error: string | null;
}

export const loadAllMountRecordsFromDb = (db: Db): KbMountRecord[] =>
  db.prepare<[], MountRow>('SELECT * FROM kb_mounts ORDER BY created_at, name').all().map(rowToMountRecord);

export function getMountRecordFromDb(db: Db, mountId: string): KbMountRecord | null {
  const row = db.prepare<[string], MountRow>('SELECT * FROM kb_mounts WHERE mount_id = ?').get(mountId);
  return row ? rowToMountRecord(row) : null;
}

const rowToMountRecord = (row: MountRow): KbMountRecord => ({
  id: row.mount_id,
  name: row.name,
  rootPath: row.root_path,
  rootIdentity: row.root_identity ?? '',
  enabledByDefault: row.enabled_by_default === 1,
  bookScopes: cleanBookScopes(attempt(() => JSON.parse(row.book_scopes_json))),
  createdAt: row.created_at,
  lastSyncedAt: row.last_synced_at,
  lastError: row.last_error,
});

export interface MountInput {
  rootPath: string;
  name?: string;
  /**
   * Counts only for a new folder; a known mount keeps its stored flag.
   */
  enabledByDefault?: boolean;
}

/** Adds a folder, or refreshes its record: a folder has only one, by whatever path it is reached. */
export function upsertMountRecordInDb(db: Db, input: MountInput, enableForBookKey: BookKey): KbMountRecord {
  // The lookup, the identity and the stored path all start from this resolved path. With the path
  // as it was typed, another spelling of a known folder would miss its row.
  const rootPath = resolveMountRootReadOnly(input.rootPath);
  const rootIdentity = computePathIdentity(rootPath);
  const givenName = trimmedText(input.name);
  const known = db.prepare<[string], MountRow>('SELECT * FROM kb_mounts WHERE root_path = ?').get(rootPath);
  // A known mount keeps its id, creation time, flag and sync state, and only its identity is taken
  // anew. The base name is empty for a file system root such as "/", hence the fixed name.
  const record: KbMountRecord = known
    ? { ...rowToMountRecord(known), rootIdentity }
    : {
        id: `kbm_${randomUUID().slice(0, 12)}`,
        name: basename(rootPath) || '本地知识库',
        rootPath,
        rootIdentity,
        enabledByDefault: input.enabledByDefault === true,
        bookScopes: {},
        createdAt: new Date().toISOString(),
        lastSyncedAt: null,
        lastError: null,
      };
  // A given name replaces the stored one or the base name; an empty one leaves them alone.
  if (givenName) record.name = givenName;
  record.bookScopes = withChoice(record.bookScopes, enableForBookKey, true);
  // A known mount comes with its old id, so it takes the conflict branch, which leaves the path,
  // the default flag and the creation time as they are.
  db.prepare(
    `INSERT INTO kb_mounts (mount_id, name, root_path, root_identity, enabled_by_default, book_scopes_json, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT (mount_id) DO UPDATE SET name = excluded.name, root_identity = excluded.root_identity,
       book_scopes_json = excluded.book_scopes_json`,
  ).run(
    record.id,
    record.name,
    rootPath,
    rootIdentity,
    record.enabledByDefault ? 1 : 0,
    JSON.stringify(record.bookScopes),
    record.createdAt,
  );
  return record;
}

/** Writes what the writer can change of a mount, and where its folder is. Nothing when another mount has that folder. */
export function updateMountRecordInDb(
  db: Db,
  { id, name, rootPath, enabledByDefault, bookScopes }: KbMountRecord,
): void {
  // The root path is unique, so moving a mount onto another one's folder would fail; OR IGNORE
  // leaves the row unchanged instead, its other columns included.
  db.prepare(
    `UPDATE OR IGNORE kb_mounts SET name = ?, root_path = ?, enabled_by_default = ?, book_scopes_json = ?
     WHERE mount_id = ?`,
  ).run(name, rootPath, enabledByDefault ? 1 : 0, JSON.stringify(bookScopes), id);
}

/** Changes all mounts together. Returns the number of those for which `change` does not return null. */
export function changeMountsTx(db: Db, change: (mount: KbMountRecord) => Partial<KbMountRecord> | null): number {
  // Each change is worked out before the write transaction opens, so an error in the callback
  // leaves nothing half written.
  const changed = loadAllMountRecordsFromDb(db).flatMap((mount) => {
    const patch = change(mount);
    return patch ? [{ ...mount, ...patch }] : [];
  });
  if (changed.length === 0) return 0;
  // Takes the write lock at the start. If one update throws, all are rolled back.
  db.transaction(() => {
    for (const mount of changed) updateMountRecordInDb(db, mount);
  }).immediate();
  return changed.length;
}

type Counts = Pick<KbMountStatus, 'docCount' | 'noteCount' | 'longWorkCount' | 'chunkCount'>;
/**
 * For mounts without documents: the grouped query gives no row for them.
 */
const NOTHING: Counts = { docCount: 0, noteCount: 0, longWorkCount: 0, chunkCount: 0 };

/** What each mount holds. Counting a large index takes a while, so it is done again only after a change. */
const countsOf = new WeakMap<Db, { version: string; counts: ReadonlyMap<string, Counts> }>();

function countMounts(db: Db): ReadonlyMap<string, Counts> {
  // Read before counting. If another connection writes in between, newer counts are kept under the
  // older version, and the next call just counts again; the other order could keep old counts as
  // current.
  const version = contentVersion(db);
  const known = countsOf.get(db);
  if (known?.version === version) return known.counts;
  const rows = db
    .prepare<[], Counts & { id: string }>(
      `SELECT mount_id AS id, count(*) AS docCount, sum(doc_kind = 'note') AS noteCount,
         sum(doc_kind = 'long_work') AS longWorkCount,
         (SELECT count(*) FROM kb_chunks WHERE kb_chunks.mount_id = kb_docs.mount_id) AS chunkCount
       FROM kb_docs GROUP BY mount_id`,
    )
    .all();
  const counts = new Map(rows.map(({ id, ...count }) => [id, count]));
  countsOf.set(db, { version, counts });
  return counts;
}

/** Changes whenever anybody writes to the database. */
export const contentVersion = (db: Db) =>
  `${db.pragma('data_version', { simple: true })} ${db.prepare('SELECT total_changes()').pluck().get()}`;

export const listMountStatusesFromDb = (db: Db, syncing: ReadonlySet<string>, bookKey: BookKey): KbMountStatus[] => {
  const counts = countMounts(db);
  return loadAllMountRecordsFromDb(db).map((record) =>
    statusOf(record, bookKey, { ...(counts.get(record.id) ?? NOTHING), syncing: syncing.has(record.id) }),
  );
};

/** For a mount that can no longer be looked up. */
export function buildFallbackMountStatus(mountId: string, bookKey: BookKey, record?: KbMountRecord): KbMountStatus {
  // A record that the caller still has keeps its name, path and enablement; only the counts are
  // zero.
  if (record) return statusOf(record, bookKey, { ...NOTHING, syncing: false });
  return {
    id: mountId,
    name: '',
    rootPath: '',
    enabledByDefault: false,
    bookScopes: {},
    createdAt: '',
    effectiveEnabled: false,
    currentBookOverride: null,
    ...NOTHING,
    syncing: false,
  };
}

/**
 * The identity is taken out here, so every status built from a record must pass through this
 * function. Later spreads win over fields of the same name.
 */
const statusOf = (
  { rootIdentity: _, ...record }: KbMountRecord,
  bookKey: BookKey,
  state: Counts & { syncing: boolean },
): KbMountStatus => ({ ...record, ...enablementOf(record, bookKey), ...state });
