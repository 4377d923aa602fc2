import { compareNames } from '#shared/name-order';
import type { VaultBookAdapter } from '../../book';

type Files = ReturnType<VaultBookAdapter['listWorkspaceFiles']>;

/** A model is sent the list again with each of its further steps, so a long one would crowd out everything else. */
const MAX_CHARS = 24_000;

/**
 * The files of a book as a model gets them. Of a long list only the first notes are told, and of the chapters the
 * first, the last, and those around the open one; then the list says how many there are.
 */
export function shortFileList(files: Files, openDocumentPath?: string) {
  if (lengthOf(files) <= MAX_CHARS) return files;
  const { materials } = files;
  const chapters = files.chapters.toSorted((a, b) => compareNames(a.path, b.path));
  let left = MAX_CHARS;
  const fits = (file: object, keep = 0) => {
    left -= lengthOf(file) + 1;
    return left >= keep;
  };
  const beyond = materials.findIndex((file) => !fits(file, MAX_CHARS / 2));
  const told = beyond < 0 ? materials : materials.slice(0, beyond);

  const open = chapters.findIndex(({ path }) => openDocumentPath === path || openDocumentPath?.endsWith(`/${path}`));
  const chosen = new Set<number>();
  for (let step = 0; step < chapters.length; step++) {
    const next = [step, chapters.length - 1 - step, ...(open < 0 ? [] : [open - step, open + step])];
    for (const i of next) if (chapters[i] && !chosen.has(i) && fits(chapters[i])) chosen.add(i);
    if (left <= 0) break;
  }
  return {
    materials: told,
    chapters: chapters.filter((_, i) => chosen.has(i)),
    truncated: true,
    materialCount: materials.length,
    chapterCount: chapters.length,
  };
}

const lengthOf = (value: object) => JSON.stringify(value).length;
