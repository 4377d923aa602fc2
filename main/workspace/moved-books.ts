import { existsSync, readdirSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { RenamePair } from '#shared/records/workspace';
import { isPlainObject } from '#shared/values';
import { attempt } from '../attempt';
import { atomicWriteJson, readJson } from '../files';

/**
 * Finds books that another program has moved or renamed, also while this one was closed. Whatever is stored by a
 * book's path would stay behind. To its disk a moved folder is still the same one, and a copy is another.
 */
export class MovedBooks {
  constructor(private readonly file: string) {}

  /**
   * Remembers the folders of all books that are known now. Returns those that were elsewhere before, in an order in
   * which each finds its new place free. The books of a vault that is gone are taken for those with their names.
   */
  find(bookRoots: readonly string[], goneVault?: string): RenamePair[] {
    const known = this.#load();
    const now = new Map(bookRoots.map((root) => [root, folderAt(root)]));
    const moves = new Map<string, string>();
    for (const [to, folder] of now) {
      if (!folder || known.get(to) === folder) continue;
      const before = [...known].find(([, each]) => each === folder)?.[0];
      const from = before ?? (goneVault && !known.has(to) ? join(goneVault, basename(to)) : undefined);
      if (from && folderAt(from) !== folder) moves.set(from, to);
    }
    // Where there is a book again, it was restored from a backup. What is stored for this path remains with it.
    const taken = new Set(moves.values());
    for (const from of moves.keys()) if (existsSync(from) && !taken.has(from)) moves.delete(from);

    const next = new Map([...known].filter(([root]) => !moves.has(root)));
    for (const [root, folder] of now) if (folder) next.set(root, folder);
    if (next.size !== known.size || [...next].some(([root, folder]) => known.get(root) !== folder)) {
      atomicWriteJson(this.file, { version: 1, folders: Object.fromEntries(next) });
    }
    const ordered: RenamePair[] = [];
    while (moves.size > 0) {
      const free = [...moves].find(([, to]) => !moves.has(to));
      const [from, to] = free ?? [...moves][0]!;
      // Books that have taken each other's places: one of them gets there by a detour.
      const next = free ? to : `${from}~`;
      ordered.push({ from, to: next });
      moves.delete(from);
      if (!free) moves.set(next, to);
    }
    return ordered;
  }

  /** Whether these books were here when `find` was last called. */
  knows(bookRoots: readonly string[]): boolean {
    const known = this.#load();
    return bookRoots.every((root) => known.get(root) === folderAt(root));
  }

  /** Where a book is that is gone from this path, if its folder only got another name. */
  findRenamed(bookRoot: string): string | undefined {
    const folder = this.#load().get(bookRoot);
    if (!folder) return undefined;
    const beside = attempt(() => readdirSync(dirname(bookRoot))) ?? [];
    return beside.map((name) => join(dirname(bookRoot), name)).find((path) => folderAt(path) === folder);
  }

  /** A file that cannot be parsed counts as empty. */
  #load(): Map<string, unknown> {
    const stored = readJson(this.file);
    return new Map(Object.entries((isPlainObject(stored) && stored.folders) || {}));
  }
}

/** The number of a folder on its disk, which may be given to a new folder once this one is deleted, and its birth. */
const folderAt = (path: string): string | undefined =>
  attempt(() => {
    const { ino, birthtimeNs } = statSync(path, { bigint: true });
    // Disks that don't know the birth also don't tell a new folder from a deleted one.
    return birthtimeNs ? `${ino}:${birthtimeNs}` : undefined;
  });
