import type { RenamePair } from '#shared/records/workspace';
import { isSameOrBelow } from '#shared/renames';

/** The renames that change anything, as paths from the book; that of the innermost folder comes first. */
export function normalizeRenamePairs(pairs: readonly RenamePair[]): RenamePair[] {
  return pairs
    .map(({ from, to }) => ({ from: plainPath(from), to: plainPath(to) }))
    .filter(({ from, to }) => from && to && from !== to)
    .sort((a, b) => b.from.length - a.from.length);
}

/** Where a linked document is after the renames, which must be normalised. */
export function rewriteBookRelPath(
  path: string,
  pairs: readonly RenamePair[],
  ignoreCase = process.platform === 'win32',
): { value: string; changed: boolean } {
  const fold = (text: string) => (ignoreCase ? text.toLowerCase() : text);
  const plain = plainPath(path);
  const pair = plain ? pairs.find(({ from }) => isSameOrBelow(fold(plain), fold(from))) : undefined;
  const value = pair ? pair.to + plain.slice(pair.from.length) : path;
  return { value, changed: value !== path };
}

const plainPath = (path: string) =>
  path
    .replaceAll('\\', '/')
    .replace(/^\.\/+/, '')
    .replace(/^\/+|\/+$/g, '');
