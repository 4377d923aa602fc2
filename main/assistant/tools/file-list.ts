import type { BookChapter, BookMaterial, VaultBookAdapter } from '../../book';
import { takeTurns } from '../../turns';

/** A model is sent the list again with each of its further steps, so a long one would crowd out everything else. */
const MAX_CHARS = 24_000;
/** More notes don't fit in any case, so they need not be read. */
const MAX_NOTES = 400;

interface FileList {
  materials: BookMaterial[];
  chapters: BookChapter[];
  truncated?: true;
  materialCount?: number;
  chapterCount?: number;
}

/**
 * The files of a book as a model gets them. Of a long list only the first notes are told, and of the chapters the
 * first, the last, and those around the open one; then the list says how many there are.
 */
export async function listFilesForModel(
  adapter: Pick<VaultBookAdapter, 'listFirstMaterials' | 'listChapters'>,
  openDocumentPath?: string,
): Promise<FileList> {
  const turn = takeTurns();
  const { total, materials } = adapter.listFirstMaterials(MAX_NOTES);
  await turn();
  const chapters = adapter.listChapters();
  await turn();
  const isWhole = total === materials.length && lengthOf({ materials, chapters }) <= MAX_CHARS;
  if (isWhole) return { materials, chapters };

  const room = { left: MAX_CHARS };
  const beyond = materials.findIndex((file) => !takes(room, file, MAX_CHARS / 2));
  return {
    materials: beyond < 0 ? materials : materials.slice(0, beyond),
    chapters: chooseChapters(chapters, room, openDocumentPath),
    truncated: true,
    materialCount: total,
    chapterCount: chapters.length,
  };
}

/** Goes on from both ends and from the open chapter until there is no room. */
function chooseChapters(chapters: BookChapter[], room: { left: number }, openPath = ''): BookChapter[] {
  const open = chapters.findIndex(({ path }) => openPath === path || openPath.endsWith(`/${path}`));
  const chosen = new Set<number>();
  for (let step = 0; step < chapters.length && room.left > 0; step++) {
    for (const i of [step, chapters.length - 1 - step, ...(open < 0 ? [] : [open - step, open + step])]) {
      const chapter = chapters[i];
      if (chapter && !chosen.has(i) && takes(room, chapter)) chosen.add(i);
    }
  }
  return chapters.filter((_, i) => chosen.has(i));
}

/** Whether the file still fits when so much room shall be left. */
function takes(room: { left: number }, file: object, keep = 0): boolean {
  room.left -= lengthOf(file) + 1;
  return room.left >= keep;
}

const lengthOf = (value: object) => JSON.stringify(value).length;
