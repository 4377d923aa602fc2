import { readdirSync, readFileSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { RenamePair } from '#shared/records/workspace';
import { isPlainObject } from '#shared/values';
import { attempt } from '../attempt';
import { atomicWriteJson, readJson } from '../files';
import type { KeptText } from '../ground';
import type { AppSettingsStore } from '../settings';
import { forgetBook } from './bookshelf/shelf';

/** Whatever is stored for books by their paths, in one hand. */
export interface BookRecords {
  /** Nothing must be stored at `to`. Does nothing when nothing is at `from`. */
  move(from: string, to: string): void;
  textsOf(bookRoot: string): KeptText[];
}

/** By path, the folder whose records are stored for it. Those with null are forgotten. */
type Folders = Record<string, string | null>;

/** A step that is written down before it begins. After a crash in the middle of it it is done once more. */
interface Step extends RenamePair {
  /** What is true when it is done. */
  folders: Folders;
}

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
   * whose names were in `goneVault`, a vault that the writer has replaced because it was not found.
   */
  find(bookRoots: readonly string[], records: BookRecords, goneVault?: string): void {
    this.#finishStep(records);
    const known = this.#load();
    const changed = [...new Set(bookRoots)]
      .map((to) => ({ to, folder: folderAt(to) }))
      .filter(({ to, folder }) => folder && known.get(to) !== folder)
      .map(({ to, folder }) => ({ to, folder, from: placeLeftBy(folder, known) }));
    this.follow(
      changed.flatMap(({ from, to }) => (from ? [{ from, to }] : [])),
      records,
    );

    for (const { to } of changed.filter(({ from }) => !from)) {
      if (known.has(to) && isOtherBook(to, records.textsOf(to))) this.setAside(to, records);
    }
    if (goneVault) {
      const found = this.#load();
      const isNew = (to: string) => !found.has(to) && records.textsOf(to).length === 0;
      const byName = bookRoots.filter(isNew).map((to) => ({ from: join(goneVault, basename(to)), to }));
      this.follow(
        byName.filter(({ from, to }) => !isOtherBook(to, records.textsOf(from))),
        records,
      );
    }
    if (changed.length > 0) this.#note(Object.fromEntries(changed.map(({ to, folder }) => [to, folder ?? null])));
  }

  /** To be called when books have moved. Those that stood on the shelf by themselves still do. */
  follow(moves: readonly RenamePair[], records: BookRecords): void {
    for (const { from, to } of moves) {
      // On many disks both are the same path when only the case of a letter differs.
      if (from.toLowerCase() !== to.toLowerCase()) this.setAside(to, records);
      const folder = folderAt(to);
      const known = this.#load();
      // They may have been put aside just now, or the folder has moved more than once since anybody looked.
      const place = (folder && known.get(from) !== folder && placeLeftBy(folder, known)) || from;
      this.#move({ from: place, to, folders: { [place]: null, [to]: folder ?? null } }, records);
    }
    const shown = moves.filter(({ from }) => forgetBook(this.settings, from));
    for (const { to } of shown) this.settings.addStandaloneBookPath(to);
  }

  /** To be called before another book comes to this path, or when a new one was made there. */
  setAside(bookRoot: string, records: BookRecords): void {
    this.#finishStep(records);
    const folder = this.#load().get(bookRoot);
    const elsewhere = join(this.#nowhere, (folder ?? new Date().toISOString()).replaceAll(':', '-'));
    this.#move({ from: bookRoot, to: elsewhere, folders: { [elsewhere]: folder ?? null, [bookRoot]: null } }, records);
  }

  #move(step: Step, records: BookRecords): void {
    this.#note({}, step);
    this.#finishStep(records);
  }

  #finishStep(records: BookRecords): void {
    const { step } = this.#read();
    if (!step) return;
    records.move(step.from, step.to);
    this.#note(step.folders);
  }

  /** Whether these books were here when they were last looked for. */
  knows(bookRoots: readonly string[]): boolean {
    const known = this.#load();
    return bookRoots.every((root) => known.get(root) === folderAt(root));
  }

  /** Where the book is that was at this path, if its folder only got another name. */
  findRenamed(bookRoot: string): string | undefined {
    const folder = this.#load().get(bookRoot);
    if (!folder || folderAt(bookRoot) === folder) return undefined;
    const beside = attempt(() => readdirSync(dirname(bookRoot))) ?? [];
    return beside.map((name) => join(dirname(bookRoot), name)).find((path) => folderAt(path) === folder);
  }

  #load(): Map<string, string> {
    return new Map(Object.entries(this.#read().folders ?? {}));
  }

  /** A file that cannot be parsed counts as empty. */
  #read(): { folders?: Record<string, string>; step?: Step } {
    const stored = readJson(this.#file);
    return isPlainObject(stored) ? stored : {};
  }

  #note(changes: Folders, step?: Step): void {
    const all = Object.entries({ ...this.#read().folders, ...changes });
    const folders = Object.fromEntries(all.filter(([, folder]) => folder !== null));
    atomicWriteJson(this.#file, { version: 1, folders, step });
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
  const now = kept.flatMap(({ relPath }) =>
    paragraphs(attempt(() => readFileSync(join(bookRoot, relPath), 'utf8')) ?? ''),
  );
  return before.size > 0 && now.length > 0 && !now.some((paragraph) => before.has(paragraph));
}

/** Those that are long enough to be in one book only. */
const paragraphs = (text: string) =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line.length >= 12);
