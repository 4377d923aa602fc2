import { closeSync, existsSync, lstatSync, openSync, readSync, realpathSync, statSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path';

/** How much of one file is read for a hash or a listing. */
export const MAX_SKILL_FILE_READ_BYTES = 256 * 1024;

/** The start of a file as text. A character that is cut at the limit becomes U+FFFD; a byte-order mark stays. */
export function readBoundedUtf8File(realFilePath: string, maxBytes = MAX_SKILL_FILE_READ_BYTES): string {
  const file = openSync(realFilePath, 'r');
  try {
    const wanted = Math.min(statSync(realFilePath).size, Math.max(0, maxBytes));
    const bytes = Buffer.alloc(wanted);
    let read = 0;
    for (let got = -1; read < wanted && got !== 0; read += got) got = readSync(file, bytes, read, wanted - read, read);
    return bytes.toString('utf8', 0, read);
  } finally {
    closeSync(file);
  }
}

/** The real path of an absolute path. Of one that does not exist yet, its deepest existing folder is made real. */
export function resolveCanonicalPath(targetPath: string): string {
  if (existsSync(targetPath)) {
    try {
      return realpathSync.native(targetPath);
    } catch {
      return targetPath;
    }
  }
  const parent = dirname(targetPath);
  return parent === targetPath ? targetPath : join(resolveCanonicalPath(parent), basename(targetPath));
}

/** Whether the candidate is the root or lies below it. */
export function isInsideCanonicalRoot(rootPath: string, candidatePath: string): boolean {
  const path = relative(foldCase(rootPath), foldCase(candidatePath));
  return !path.startsWith('..') && !isAbsolute(path);
}

const foldCase = (path: string) => (process.platform === 'win32' ? path.toLowerCase() : path);

/** Whether there is a link between the folder and the target, or the target lies outside of the folder. */
export function hasSymlinkInExistingChain(startDir: string, targetPath: string): boolean {
  const start = resolve(startDir);
  if (isLink(start)) return true;
  const path = relative(start, resolve(targetPath));
  if (path.startsWith('..') || isAbsolute(path)) return true;
  let step = start;
  for (const name of path.split(/[\\/]+/).filter(Boolean)) {
    step = join(step, name);
    if (!existsSync(step) && !isLink(step)) return false;
    if (isLink(step)) return true;
  }
  return false;
}

export const isLink = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false;

/** Whether there is a folder at the path that is not a link to one. */
export const isRealFolder = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
