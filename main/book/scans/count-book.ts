import { statSync } from 'node:fs';
import type { BookshelfEntry } from '#shared/records/bookshelf';
import { listChapterFiles } from '../../workspace';
import type { FileFactsStore } from './file-facts';

type BookStats = Pick<BookshelfEntry, 'wordCount' | 'counting' | 'chapterCount' | 'updatedAt'>;

/** Never fails: what cannot be read adds nothing. `quick` reads no chapter, and counts what is known already. */
export async function countBook(files: FileFactsStore, realBookRoot: string, quick = false): Promise<BookStats> {
  let chapters: string[] = [];
  try {
    chapters = listChapterFiles(realBookRoot);
  } catch {}
  let wordCount = 0;
  let counting = false;
  let updated = modifiedAt(realBookRoot);
  for (const facts of quick ? chapters.map((path) => files.known(path)) : await files.read(chapters)) {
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
