import type { RenamePair } from './records/workspace';

/**
 * Where a file is after a batch of renames of files and folders. Each path is renamed at most once,
 * so a batch in which files exchange their names is read as it was meant.
 */
export function applyRenamedPairsToPath(relPath: string, pairs: readonly RenamePair[]): string {
  const pair = pairs.find(({ from }) => isSameOrBelow(relPath, from));
  return pair ? pair.to + relPath.slice(pair.from.length) : relPath;
}

/** Both paths are written with "/" between their segments. */
export const isSameOrBelow = (relPath: string, folder: string) =>
  relPath === folder || relPath.startsWith(`${folder}/`);
