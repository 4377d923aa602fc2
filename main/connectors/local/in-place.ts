import { lstatSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { composed, type RealPath, samePathString } from '../../files';
import { identityOf, readBoundedFileHandle, resolveContainedPath } from '../../sources';

/**
 * A folder may become a link just after a path through it was checked. So whatever was opened afterwards must be the
 * file that this returns the identity of: the one that lies in the folder which really has this path. Changes the
 * working folder for a moment, which only a process that does nothing else may do.
 */
export function identityInPlace(path: RealPath): string {
  const before = process.cwd();
  const folder = dirname(path);
  process.chdir(folder);
  try {
    // From here the file is found in the same folder, wherever the path leads by now.
    if (samePathString(composed(process.cwd()), folder)) return identityOf(lstatSync(basename(path), { bigint: true }));
  } finally {
    process.chdir(before);
  }
  throw replaced(path);
}

export const replaced = (path: string) => new Error(`文件在打开时被替换，已拒绝访问: ${basename(path)}`);

export function readContainedFile(realRoot: RealPath, relPath: string, maxBytes: number): Buffer {
  const { realTarget } = resolveContainedPath(realRoot, relPath, 'file');
  const expected = identityInPlace(realTarget);
  const { buf, identity } = readBoundedFileHandle(realTarget, maxBytes);
  if (identity === expected) return buf;
  throw replaced(realTarget);
}
