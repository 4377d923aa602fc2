import { randomUUID } from 'node:crypto';
import { readdirSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { RenamePair } from '#shared/records/workspace';
import { isPlainObject } from '#shared/values';
import { attempt } from '../attempt';
import { atomicWriteJson, readDocumentText, readJson } from '../files';
import type { KeptText } from '../ground';
import type { AppSettingsStore } from '../settings';
import { forgetBook } from './bookshelf/shelf';

/** Whatever is stored for books by their paths, in one hand. */
export interface BookRecords {
  /** Nothing must be stored at `to`. Does nothing when nothing is at `from`. */
  move(from: string, to: string): void;
  textsOf(bookRoot: string): KeptText[];
}

/** Moves that are written down before they begin. After a crash in the middle of them they are done once more. */
type Moving = (RenamePair & { folder?: string })[];

/**
 * Versions, conversations and unsaved words are stored by the path of their book, but belong to its folder. So they
 * follow when the folder is moved or renamed, also by another program while this one was closed. To its disk a moved
 * folder is still the same one, and a copy is another. Before they get to a path, those of the book that was there
 * before are put aside, until its folder turns up again.
 */
export class MovedBooks {
  readonly #file: string;
  /** Nothing lies here: paths in it stand for folders of which nobody knows where they are. */
  readonly #nowhere: string;

  constructor(
    userData: string,
    private readonly settings: AppSettingsStore,
  ) {
    this.#file = join(userData, 'book-folders.json');
    this.#nowhere = join(userData, 'books-elsewhere');
  }

  /**
   * To be called with the folders of all books that are known now. Where another folder has taken the place of one that
   * is nowhere, it was restored from a backup, unless its chapters are those of another book. The same is true of books
   * whose names were in `goneVault`, a vault that the writer has replaced because it was not found. Returns those whose
   * folders were elsewhere before.
   */
  find(bookRoots: readonly string[], records: BookRecords, goneVault?: string): RenamePair[] {
    this.#finishStep(records);
    const known = this.#load();
    // One that is on the shelf may be open, too.
    const books = [...new Set(bookRoots)];
    const changed = books
      .map((to) => ({ to, folder: folderAt(to) }))
      .filter(({ to, folder }) => folder && known.get(to) !== folder)
      .map(({ to, folder }) => ({ to, folder, from: placeLeftBy(folder, known) }));
    const moved = changed.flatMap(({ from, to }) => (from ? [{ from, to }] : []));
    this.follow(moved, records);
    const replaced = changed.flatMap(({ from, to }) => (!from && known.has(to) ? to : []));
    this.setAside(
      replaced.filter((to) => isOtherBook(to, records.textsOf(to))),
      records,
    );
    if (goneVault) {
      const found = this.#load();
      const isNew = (to: string) => !found.has(to) && records.textsOf(to).length === 0;
      const byName = books.filter(isNew).map((to) => ({ from: join(goneVault, basename(to)), to }));
      this.follow(
        byName.filter(({ from, to }) => !isOtherBook(to, records.textsOf(from))),
        records,
      );
    }
    if (changed.length > 0) this.#note(changed.map(({ to, folder }) => [to, folder]));
    return moved;
  }

  /** To be called when books have moved. Those that stood on the shelf by themselves still do. */
  follow(moves: readonly RenamePair[], records: BookRecords): void {
    // On many disks both are the same path when only the case of a letter differs.
    const taken = moves.filter(({ from, to }) => from.toLowerCase() !== to.toLowerCase());
    this.setAside(
      taken.map(({ to }) => to),
      records,
    );
    const known = this.#load();
    const moving = moves.map(({ from, to }) => {
      const folder = folderAt(to);
      // They may have been put aside just now, or the folder has moved more than once since anybody looked.
      const place = (folder && known.get(from) !== folder && placeLeftBy(folder, known)) || from;
      return { from: place, to, folder };
    });
    this.#move(moving, records);
    const shown = moves.filter(({ from }) => forgetBook(this.settings, from));
    for (const { to } of shown) this.settings.addStandaloneBookPath(to);
  }

  /** To be called before other books come to these paths, or when new ones were made there. */
  setAside(bookRoots: readonly string[], records: BookRecords): void {
    this.#finishStep(records);
    const known = this.#load();
    const moving = bookRoots.map((from) => ({ from, to: join(this.#nowhere, randomUUID()), folder: known.get(from) }));
    this.#move(moving, records);
  }

  /** All at once, because a vault may have hundreds of books. No path may be left by one and reached by another. */
  #move(moving: Moving, records: BookRecords): void {
    if (moving.length === 0) return;
    this.#note([], moving);
    this.#finishStep(records);
  }

  #finishStep(records: BookRecords): void {
    const { moving } = this.#read();
    if (!moving) return;
    for (const { from, to } of moving) records.move(from, to);
    this.#note(moving.flatMap(({ from, to, folder }) => [[from], [to, folder]]));
  }

  /** Whether these books were here when they were last looked for. */
  knows(bookRoots: readonly string[]): boolean {
    const known = this.#load();
    return bookRoots.every((root) => [undefined, known.get(root)].includes(folderAt(root)));
  }

  /** Where those of these books are whose folders only got other names. */
  findRenamed(bookRoots: readonly string[]): string[] {
    const known = this.#load();
    return bookRoots.flatMap((root) => {
      const folder = known.get(root);
      if (!folder || folderAt(root) === folder) return [];
      const beside = attempt(() => readdirSync(dirname(root))) ?? [];
      return beside.map((name) => join(dirname(root), name)).find((path) => folderAt(path) === folder) ?? [];
    });
  }

  #load(): Map<string, string> {
    return new Map(Object.entries(this.#read().folders ?? {}));
  }

  /** `folders` has, by path, the folder whose records are stored for it. A file that cannot be parsed counts as empty. */
  #read(): { folders?: Record<string, string>; moving?: Moving } {
    const stored = readJson(this.#file);
    return isPlainObject(stored) ? stored : {};
  }

  /** Paths without a folder are forgotten. */
  #note(changes: (readonly [path: string, folder?: string])[], moving?: Moving): void {
    // What is undefined is left out of the file.
    const folders = { ...this.#read().folders, ...Object.fromEntries(changes) };
    atomicWriteJson(this.#file, { version: 1, folders, moving });
  }
}

/** The number of a folder on its disk, which may be given to a new folder once this one is deleted, and its birth. */
const folderAt = (path: string): string | undefined =>
  attempt(() => {
    const { ino, birthtimeNs } = statSync(path, { bigint: true });
    // Disks that don't know the birth give a new folder the number of a deleted one. Those that know it to the hundredth
    // of a second, as memory cards, give other numbers each time they are connected.
    return birthtimeNs % 10_000_000n ? `${ino}:${birthtimeNs}` : undefined;
  });

/** Where a folder was when it was last seen. It may still be there, and be reached by a second path, too. */
const placeLeftBy = (folder: string | undefined, known: ReadonlyMap<string, string>): string | undefined =>
  [...known].findLast(([place, each]) => each === folder && folderAt(place) !== folder)?.[0];

/** Whether a folder has other texts in the places of these, and nowhere a paragraph of them. */
function isOtherBook(bookRoot: string, kept: readonly KeptText[]): boolean {
  const before = new Set(kept.flatMap(({ content }) => paragraphs(content)));
  let hasOthers = false;
  for (const { relPath } of kept) {
    const now = paragraphs(attempt(() => readDocumentText(join(bookRoot, relPath), relPath)) ?? '');
    // For the same book one chapter is enough; the disk may be slow.
    if (now.some((paragraph) => before.has(paragraph))) return false;
    hasOthers ||= now.length > 0;
  }
  return hasOthers && before.size > 0;
}

/** Those that are long enough to be in one book only. */
const paragraphs = (text: string) =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line.length >= 12);
