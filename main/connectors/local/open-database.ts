import { existsSync, fstatSync, statSync } from 'node:fs';
import { basename } from 'node:path';
import Database from 'better-sqlite3';
import { attempt } from '../../attempt';
import { type RealPath, readStart } from '../../files';
import {
  identityOf,
  isSqliteFile,
  readBoundedFileHandle,
  resolveContainedPath,
  verifyPinnedLocalRoot,
  walkContainedTree,
} from '../../sources';
import type { KbConnectorRecord } from '../records';
import { identityInPlace, replaced } from './in-place';

const MAX_SEARCHED_ENTRIES = 120;
const BUSY_TIMEOUT_MS = 3000;
const MAX_COPY_BYTES = 256 * 2 ** 20;
const MAX_OPEN_FILES = 1024;

/** Opens a database of the connector for reading. Without a path it must be the only one. */
export function openDatabaseOf(connector: KbConnectorRecord, relPath?: string) {
  const { realDbPath, relPosix } = resolveSqliteTargetPath(connector, relPath);
  const identity = identityInPlace(realDbPath);
  const copy = copyOfResting(realDbPath, identity);
  const db = openReadOnlySqlite(copy ?? realDbPath);
  if (copy || hasOpen(identity)) return { db, relPosix };
  db.close();
  throw replaced(realDbPath);
}

function resolveSqliteTargetPath(
  connector: KbConnectorRecord,
  relPath = '',
): { realDbPath: RealPath; relPosix: string } {
  const { realRoot, rootType } = verifyPinnedLocalRoot(connector);
  const isGiven = relPath.trim() !== '';
  if (rootType === 'sqlite-file') {
    const name = basename(realRoot);
    const asked = relPath.replaceAll('\\', '/').replace(/^\.\//, '').trim();
    if (!isGiven || asked === '.' || asked === name) return { realDbPath: realRoot, relPosix: name };
    throw new Error(`当前连接器直接指向单数据库文件「${name}」，不可访问其他路径: ${relPath}`);
  }
  const { realTarget, relPosix } = resolveContainedPath(realRoot, isGiven ? relPath : onlyDatabase(realRoot), 'file');
  if (isSqliteFile(relPosix)) return { realDbPath: realTarget, relPosix };
  throw new Error(`目标文件不是受支持的 SQLite 数据库 (.sqlite/.db/.sqlite3): ${relPosix}`);
}

function onlyDatabase(realRoot: RealPath): string {
  const found = listSqliteFilesInDir(realRoot);
  if (found.length === 0) throw new Error('挂载目录中未发现 .sqlite / .db / .sqlite3 数据库文件');
  if (found.length === 1) return found[0]!;
  throw new Error(`挂载目录中存在多个数据库文件，请通过 relPath 指定其一: ${found.join(', ')}`);
}

function listSqliteFilesInDir(realRoot: RealPath): string[] {
  const found: string[] = [];
  let seen = 0;
  walkContainedTree(realRoot, realRoot, '', ({ relPath, isDir }) => {
    if (!isDir && isSqliteFile(relPath)) found.push(relPath);
    return ++seen < MAX_SEARCHED_ENTRIES;
  });
  return found;
}

function openReadOnlySqlite(file: RealPath | Buffer): Database.Database {
  const db = new Database(file, { readonly: true, timeout: BUSY_TIMEOUT_MS });
  try {
    db.pragma('trusted_schema = OFF');
    db.pragma('query_only = ON');
    db.pragma(`busy_timeout = ${BUSY_TIMEOUT_MS}`);
    // Numbers would be rounded above 2^53.
    return db.defaultSafeIntegers();
  } catch (error) {
    db.close();
    throw error;
  }
}

/**
 * Even a reader makes SQLite put two files beside a database with a write-ahead log, and leave them there. While nobody
 * has it open, all of it is in the one file, and a copy in memory does as well once it is marked as having no log.
 */
function copyOfResting(path: RealPath, expectedIdentity: string): Buffer | null {
  const usesLog = readStart(path, 20)[18] === 2;
  if (!usesLog || existsSync(`${path}-wal`) || statSync(path).size > MAX_COPY_BYTES) return null;
  const { buf, identity } = readBoundedFileHandle(path, MAX_COPY_BYTES);
  if (identity !== expectedIdentity) throw replaced(path);
  return buf.fill(1, 18, 20);
}

/**
 * Whether this process has the file open. SQLite takes nothing but a path, and does not tell what it has found there.
 * Windows numbers open files in another way.
 */
function hasOpen(identity: string): boolean {
  if (!identity || process.platform === 'win32') return true;
  for (let file = 0; file < MAX_OPEN_FILES; file++) {
    if (attempt(() => identityOf(fstatSync(file, { bigint: true }))) === identity) return true;
  }
  return false;
}
