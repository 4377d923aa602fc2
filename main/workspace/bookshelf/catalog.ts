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

/** The shelf as the home view shows it, the book changed last first. */
export async function listBookshelfCatalog({
  settingsStore,
  fileFacts,
  folders,
}: ShelfSources): Promise<BookshelfCatalog> {
  const { books: found, ...vault } = listBookshelfBookRoots(settingsStore);
  const turn = takeTurns();
  const books: BookshelfEntry[] = [];
  for (const book of found) {
    books.push(await buildBookshelfEntry(fileFacts, book));
    await turn();
  }
  books.sort((a, b) =>
    a.updatedAt === b.updatedAt ? compareText(a.title, b.title) : a.updatedAt < b.updatedAt ? 1 : -1,
  );
  if (vault.primaryVaultPath) return { ...vault, books };
  const defaultVaultPath = resolveDefaultVaultPath(folders);
  return { ...vault, defaultVaultPath, defaultVaultName: DEFAULT_VAULT_FOLDER_NAME, books };
}

async function buildBookshelfEntry(fileFacts: FileFactsStore, book: BookshelfBook): Promise<BookshelfEntry> {
  const coverPresetId = readBookCoverPresetId(book.bookRoot);
  return {
    ...book,
    ...(await collectBookStats(fileFacts, book.bookRoot)),
    ...describeBookCover(book.bookRoot),
    ...(coverPresetId && { coverPresetId }),
    coverColorIndex: computeCoverColorIndex(book.title),
  };
}

export interface BookStats {
  wordCount: number;
  chapterCount: number;
  updatedAt: string;
}

/** Never fails: what cannot be read adds nothing. */
export async function collectBookStats(fileFacts: FileFactsStore, realBookRoot: string): Promise<BookStats> {
  const chapters: string[] = [];
  try {
    const manuscript = join(realBookRoot, MANUSCRIPT_DIR_NAME);
    if (lstatSync(manuscript).isDirectory()) {
      walkMarkdownFiles(realBookRoot, manuscript, MANUSCRIPT_DIR_NAME, new Set(), (file) => chapters.push(file));
    }
  } catch {}
  let wordCount = 0;
  let updated = modifiedAt(realBookRoot);
  for (const facts of await fileFacts.read(chapters)) {
    wordCount += facts?.words ?? 0;
    updated = Math.max(updated, facts?.mtimeMs ?? 0);
  }
  return { wordCount, chapterCount: chapters.length, updatedAt: new Date(updated).toISOString() };
}

function modifiedAt(folder: string): number {
  try {
    return statSync(folder).mtimeMs || Date.now();
  } catch {
    return Date.now();
  }
}
