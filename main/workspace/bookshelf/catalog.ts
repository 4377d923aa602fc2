import { lstatSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { MANUSCRIPT_DIR_NAME } from '#shared/book-folder';
import { compareText } from '#shared/name-order';
import type { BookshelfBook, BookshelfCatalog, BookshelfEntry } from '#shared/records/bookshelf';
import type { AppSettingsStore } from '../../app';
import type { FileFactsStore } from '../../book';
import { takeTurns } from '../../turns';
import { walkMarkdownFiles } from '../book-files';
import { computeCoverColorIndex, describeBookCover, readBookCoverPresetId } from './covers';
import { DEFAULT_VAULT_FOLDER_NAME, type KnownFolders, resolveDefaultVaultPath } from './default-vault';
import { listBookshelfBookRoots } from './shelf';

/** What the shelf shows is computed from these on every request. */
export interface ShelfSources {
  settingsStore: AppSettingsStore;
  fileFacts: FileFactsStore;
  folders: KnownFolders;
}

/** The shelf as the home view shows it, the book changed last first. `quick` reads no chapter. */
export async function listBookshelfCatalog(
  { settingsStore, fileFacts, folders }: ShelfSources,
  { quick = false } = {},
): Promise<BookshelfCatalog> {
  const { books: found, ...vault } = listBookshelfBookRoots(settingsStore);
  const turn = takeTurns();
  const books: BookshelfEntry[] = [];
  for (const book of found) {
    books.push(await buildBookshelfEntry(fileFacts, book, quick));
    await turn();
  }
  books.sort((a, b) =>
    a.updatedAt === b.updatedAt ? compareText(a.title, b.title) : a.updatedAt < b.updatedAt ? 1 : -1,
  );
  if (vault.primaryVaultPath) return { ...vault, books };
  const defaultVaultPath = resolveDefaultVaultPath(folders);
  return { ...vault, defaultVaultPath, defaultVaultName: DEFAULT_VAULT_FOLDER_NAME, books };
}

async function buildBookshelfEntry(
  fileFacts: FileFactsStore,
  book: BookshelfBook,
  quick: boolean,
): Promise<BookshelfEntry> {
  const coverPresetId = readBookCoverPresetId(book.bookRoot);
  return {
    ...book,
    ...(await collectBookStats(fileFacts, book.bookRoot, quick)),
    ...describeBookCover(book.bookRoot),
    ...(coverPresetId && { coverPresetId }),
    coverColorIndex: computeCoverColorIndex(book.title),
  };
}

export type BookStats = Pick<BookshelfEntry, 'wordCount' | 'counting' | 'chapterCount' | 'updatedAt'>;

/** Never fails: what cannot be read adds nothing. */
export async function collectBookStats(
  fileFacts: FileFactsStore,
  realBookRoot: string,
  quick = false,
): Promise<BookStats> {
  const chapters: string[] = [];
  try {
    const manuscript = join(realBookRoot, MANUSCRIPT_DIR_NAME);
    if (lstatSync(manuscript).isDirectory()) {
      walkMarkdownFiles(realBookRoot, manuscript, MANUSCRIPT_DIR_NAME, new Set(), (file) => chapters.push(file));
    }
  } catch {}
  let wordCount = 0;
  let counting = false;
  let updated = modifiedAt(realBookRoot);
  for (const facts of quick ? chapters.map((path) => fileFacts.known(path)) : await fileFacts.read(chapters)) {
    if (!facts) continue;
    if ('words' in facts) wordCount += facts.words;
    else counting = true;
    updated = Math.max(updated, facts.mtimeMs);
  }
  return {
    wordCount,
    ...(counting && { counting }),
    chapterCount: chapters.length,
    updatedAt: new Date(updated).toISOString(),
  };
}

function modifiedAt(folder: string): number {
  try {
    return statSync(folder).mtimeMs || Date.now();
  } catch {
    return Date.now();
  }
}
