import {
  type BigIntStats,
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  openSync,
  readdirSync,
  readSync,
  statfsSync,
  statSync,
} from 'node:fs';
import { extname, join, relative, resolve, sep } from 'node:path';
import { splitPath } from '#shared/document-file';
import type { KbConnectorKind, KbRootType } from '#shared/records/connectors';
import { attempt } from '../attempt';
import {
  assertNoSymlinkInChain,
  isSameOrInside,
  isStrictlyInside,
  pathAsNamed,
  type RealPath,
  realPath,
  samePathString,
} from '../files';

/**
 * Folders and files outside of any book, which the writer lets the program read. Each is kept with its real path and
 * identity, and checked again before every use: a folder that was replaced by a link or by another one is refused.
 * Nothing here writes.
 */

const SQLITE_FILE_EXTS = ['.sqlite', '.db', '.sqlite3'];
const SKIP_DIR_NAMES = ['node_modules', '__macosx', '.git', '.obsidian', '.trash'];
const PIECE_BYTES = 64 * 1024;
/** The largest file that is read as a whole, from a mounted folder or for the reference shelf. */
export const MAX_REFERENCE_FILE_BYTES = 64 * 1024 * 1024;

interface LocalRoot {
  realPath: RealPath;
  rootType: KbRootType;
  dirIdentity: string;
}

/** Names that are neither shown nor entered. */
export const isHiddenOrSkipped = (name: string) => name.startsWith('.') || SKIP_DIR_NAMES.includes(name.toLowerCase());

export const hasHiddenOrSkippedSegment = (relPath: string) => splitPath(relPath).some(isHiddenOrSkipped);

/** Device and inode; empty when the file system has no inodes or nothing can be examined. */
export const computePathIdentity = (path: string) => attempt(() => identityOf(statSync(path, { bigint: true }))) ?? '';

export const identityOf = ({ dev, ino }: BigIntStats) => (ino === 0n ? '' : `${dev}:${ino}`);

/** Accepts a folder or a single database, also through a link, which is followed now and never again. */
export function resolveLocalDataRoot(rawPath: unknown): LocalRoot {
  const path = resolve(usablePath(rawPath, '本地知识库路径无效').trim());
  const own = lstatSync(path);
  if (!own.isDirectory() && !own.isFile() && !own.isSymbolicLink()) {
    throw new Error(`目标路径既不是有效目录也不是文件: ${path}`);
  }
  const real = realPath(path);
  const target = statSync(real);
  if (target.isDirectory()) return { realPath: real, rootType: 'directory', dirIdentity: computePathIdentity(real) };
  if (!target.isFile()) throw new Error(`不支持的目标路径类型: ${path}`);
  if (!isSqliteFile(real)) throw new Error('单文件挂载仅支持 .sqlite / .db / .sqlite3 数据库文件');
  return { realPath: real, rootType: 'sqlite-file', dirIdentity: computePathIdentity(real) };
}

export function resolveMountRootReadOnly(rootPath: unknown): RealPath {
  const path = resolve(usablePath(rootPath, '知识库文件夹路径无效').trim());
  const own = lstatSync(path);
  if ((own.isDirectory() || own.isSymbolicLink()) && statSync(path).isDirectory()) return realPath(path);
  throw new Error(`目标路径不是有效文件夹: ${path}`);
}

export function verifyPinnedMountRoot(pinnedRealRoot: unknown, expectedIdentity?: string | null): RealPath {
  const path = resolve(usablePath(pinnedRealRoot, '知识库挂载目录无效'));
  const own = lstatSync(path);
  if (own.isSymbolicLink()) {
    throw new Error('已挂载的知识库目录已被替换为符号链接，出于安全原因已停止同步，请移除后重新挂载确认');
  }
  if (!own.isDirectory()) throw new Error(`已挂载的知识库目录不可用: ${path}`);
  const real = realPath(path);
  if (!samePathString(real, path)) throw new Error('已挂载的知识库目录路径边界发生变化，请移除后重新挂载确认');
  if (isOther(real, expectedIdentity)) throw new Error('已挂载的知识库目录身份已变更，请移除后重新挂载确认');
  return real;
}

export function verifyPinnedLocalRoot(connector: {
  kind: KbConnectorKind;
  rootPath?: string | null;
  rootType?: KbRootType | null;
  dirIdentity?: string | null;
}): { realRoot: RealPath; rootType: KbRootType } {
  const { kind, rootPath, rootType, dirIdentity } = connector;
  if (kind !== 'local-data' || !rootPath) throw new Error('该连接器不是本地数据/数据库类型');
  if (rootType !== 'sqlite-file') {
    return { realRoot: verifyPinnedMountRoot(rootPath, dirIdentity), rootType: 'directory' };
  }
  const path = resolve(rootPath);
  const own = lstatSync(path);
  if (own.isSymbolicLink()) throw new Error('已挂载的数据库文件已被替换为符号链接，出于安全原因已拒绝访问');
  if (!own.isFile()) throw new Error(`已挂载的数据库文件不可用: ${path}`);
  const real = realPath(path);
  if (!samePathString(real, path)) throw new Error('已挂载的数据库文件路径边界发生变化，请重新挂载确认');
  if (!isSqliteFile(real)) throw new Error('已挂载文件不是受支持的 SQLite 数据库后缀');
  if (isOther(real, dirIdentity)) throw new Error('已挂载的数据库文件身份已变更，请移除后重新挂载确认');
  return { realRoot: real, rootType: 'sqlite-file' };
}

/** A relative path with "/" between its names; empty for the root. Models call that ".", and begin paths with "./". */
export function assertSafeRelSubPath(relPath: unknown): string {
  if (typeof relPath !== 'string' || relPath.includes('\0')) throw new Error('相对路径格式无效');
  const path = relPath
    .replaceAll('\\', '/')
    .replace(/^(\.?\/)+|^\.$|\/+$/g, '')
    .trim();
  if (!path) return '';
  for (const name of path.split('/')) {
    if (!name || name.startsWith('.')) throw new Error(`非法或受隐藏策略限制的相对路径: ${relPath}`);
    if (isHiddenOrSkipped(name)) throw new Error(`禁止访问受忽略目录: ${relPath}`);
  }
  return path;
}

interface ContainedTarget {
  realTarget: RealPath;
  /** The real path from the root, with "/" between its names. */
  relPosix: string;
}

/** Resolves a path inside a root. No link is followed on the way. */
export function resolveContainedPath(
  realRoot: RealPath,
  relPath: unknown,
  expectedKind?: 'file' | 'dir',
): ContainedTarget {
  const path = pathAsNamed(realRoot, assertSafeRelSubPath(relPath));
  if (!path) {
    if (expectedKind === 'file') throw new Error('请提供有效的文件相对路径');
    return { realTarget: realRoot, relPosix: '' };
  }
  const target = join(realRoot, ...path.split('/'));
  assertNoSymlinkInChain(realRoot, target);
  if (lstatSync(target).isSymbolicLink()) throw new Error(`禁止通过符号链接访问外部路径: ${path}`);
  const realTarget = realPath(target);
  if (!isStrictlyInside(realRoot, realTarget)) throw new Error(`路径越界逃逸挂载边界: ${path}`);
  const relPosix = posixFrom(realRoot, realTarget);
  if (hasHiddenOrSkippedSegment(relPosix)) throw new Error(`路径指向隐藏或受忽略目录: ${path}`);
  const found = statSync(realTarget);
  if (expectedKind === 'file' && !found.isFile()) throw new Error(`目标不是普通文件: ${path}`);
  if (expectedKind === 'dir' && !found.isDirectory()) throw new Error(`目标不是文件夹: ${path}`);
  return { realTarget, relPosix };
}

interface BoundedRead {
  buf: Buffer;
  size: number;
  mtimeMs: number;
  /** Of the file that was really read. */
  identity: string;
}

/** Reads a file that must not have become a link, and no more of it than allowed even while it grows. */
export function readBoundedFileHandle(
  realFile: string,
  maxBytes: number,
  options: {
    rejectEmpty?: boolean;
    notFileErrorMessage?: string;
    emptyErrorMessage?: string;
    sizeLimitErrorMessage?: string;
    readLimitErrorMessage?: string;
  } = {},
): BoundedRead {
  // Without O_NONBLOCK, opening a pipe would wait for somebody to write into it.
  const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
  const file = openSync(realFile, flags);
  try {
    const found = fstatSync(file);
    if (!found.isFile()) throw new Error(options.notFileErrorMessage ?? '目标不是普通文件');
    if (found.size === 0 && options.rejectEmpty) throw new Error(options.emptyErrorMessage ?? '文件为空');
    if (found.size > maxBytes) {
      throw new Error(options.sizeLimitErrorMessage ?? `文件体积超过安全读取上限 (${maxBytes} bytes)`);
    }
    const pieces: Buffer[] = [];
    let size = 0;
    while (found.size > 0) {
      const piece = Buffer.allocUnsafe(Math.min(PIECE_BYTES, maxBytes - size + 1));
      const read = readSync(file, piece, 0, piece.length, null);
      if (read === 0) break;
      size += read;
      if (size > maxBytes) throw new Error(options.readLimitErrorMessage ?? `读取体积超过安全上限 (${maxBytes} bytes)`);
      pieces.push(piece.subarray(0, read));
    }
    const identity = identityOf(fstatSync(file, { bigint: true }));
    return { buf: Buffer.concat(pieces, size), size, mtimeMs: found.mtimeMs, identity };
  } finally {
    closeSync(file);
  }
}

/** Reads a file of a mounted folder. Links are followed as long as they lead to a visible place in the same folder. */
export function readKbFileSafelyBounded(
  pinnedRealRoot: string,
  expectedIdentity: string | null,
  relPath: string,
): BoundedRead {
  const root = verifyPinnedMountRoot(pinnedRealRoot, expectedIdentity);
  if (!relPath || relPath.includes('\0') || hasHiddenOrSkippedSegment(relPath)) {
    throw new Error(`非法或受隐藏策略限制的知识库路径: ${relPath}`);
  }
  const real = realPath(join(root, ...relPath.split('/')));
  if (!isStrictlyInside(root, real)) throw new Error(`知识库文件越界逃逸挂载边界: ${relPath}`);
  if (hasHiddenOrSkippedSegment(posixFrom(root, real))) {
    throw new Error(`知识库符号链接指向隐藏或受忽略路径: ${relPath}`);
  }
  return readBoundedFileHandle(real, MAX_REFERENCE_FILE_BYTES, {
    rejectEmpty: true,
    notFileErrorMessage: `目标不是普通文件: ${relPath}`,
    emptyErrorMessage: `文件为空: ${relPath}`,
    sizeLimitErrorMessage: `文件体积超过安全上限 (${MAX_REFERENCE_FILE_BYTES} bytes): ${relPath}`,
    readLimitErrorMessage: `读取体积超过安全上限 (${MAX_REFERENCE_FILE_BYTES} bytes): ${relPath}`,
  });
}

interface WalkEntry {
  /** The path from the root as it was met, with "/" between its names. */
  relPath: string;
  name: string;
  realPath: RealPath;
  isDir: boolean;
  size: number;
}

/**
 * Visits what is visible below a folder: first all entries of a folder, then those of its folders. Links are passed
 * over. Ends when `onEntry` returns false.
 */
export function walkContainedTree(
  realRoot: RealPath,
  startDirReal: RealPath,
  startRelPosix: string,
  onEntry: (entry: WalkEntry) => boolean,
): void {
  const { compare } = new Intl.Collator('zh-CN');
  const visited = new Set<string>([startDirReal]);
  const folders = [{ path: startDirReal, prefix: startRelPosix }];
  for (const { path, prefix } of folders) {
    for (const name of readdirSync(path).sort(compare)) {
      if (isHiddenOrSkipped(name)) continue;
      const entry = examine(realRoot, join(path, name));
      if (!entry) continue;
      const relPath = prefix ? `${prefix}/${name}` : name;
      if (!onEntry({ ...entry, relPath, name })) return;
      if (!entry.isDir || visited.has(entry.realPath)) continue;
      visited.add(entry.realPath);
      folders.push({ path: entry.realPath, prefix: relPath });
    }
  }
}

function examine(realRoot: RealPath, path: string): Pick<WalkEntry, 'realPath' | 'isDir' | 'size'> | null {
  try {
    if (lstatSync(path).isSymbolicLink()) return null;
    const real = realPath(path);
    if (!isSameOrInside(realRoot, real) || hasHiddenOrSkippedSegment(posixFrom(realRoot, real))) return null;
    const found = statSync(real);
    if (!found.isDirectory() && !found.isFile()) return null;
    return { realPath: real, isDir: found.isDirectory(), size: found.size };
  } catch {
    return null;
  }
}

export const posixFrom = (root: string, target: string) => relative(root, target).split(sep).join('/');

export const isSqliteFile = (path: string) => SQLITE_FILE_EXTS.includes(extname(path).toLowerCase());

/** Whether something else lies there by now. */
function isOther(real: RealPath, expectedIdentity: string | null | undefined): boolean {
  const identity = expectedIdentity ? computePathIdentity(real) : '';
  return identity !== '' && lastingPartOf(identity) !== lastingPartOf(expectedIdentity!) && hasInodes(real);
}

/**
 * The inode. A disk may get another device number when it is plugged in again, and on btrfs, ZFS or encrypted disks
 * whenever the computer starts. Only on Windows it stays with the disk.
 */
const lastingPartOf = (identity: string) => (process.platform === 'win32' ? identity : identity.split(':')[1]);

/** FAT and exFAT, which most USB disks have, have none: Linux makes them up anew each time. */
const hasInodes = (path: string) => ![0x4d44, 0x2011bab0].includes(statfsSync(path).type);

function usablePath(path: unknown, refusal: string): string {
  if (typeof path !== 'string' || !path.trim() || path.includes('\0')) throw new Error(refusal);
  return path;
}
