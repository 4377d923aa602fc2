import { NUMERALS } from '#shared/name-order';
import { normalizeLineEnds } from '#shared/text/line-ends';
import type { SourceParagraph } from '../passages';

/** A work for the reference shelf, cut into volumes of numbered paragraphs. */
export interface ParsedReferenceWork {
  title: string;
  /** Empty when the file names none. */
  author: string;
  sourceFormat: 'txt' | 'epub' | 'md';
  chapterCount: number;
  paragraphCount: number;
  volumes: ParsedVolume[];
}

export interface ParsedVolume {
  /** "vol_001", "vol_002" and so on. */
  volumeId: string;
  title: string;
  sortOrder: number;
  /** How many headings of chapters it has. */
  chapterCount: number;
  /** Numbered from 1 in each volume. */
  paragraphs: SourceParagraph[];
}

const DEFAULT_VOLUME_TITLE = '正文';
const MAX_VOLUME_LINE = 60;
const MAX_CHAPTER_LINE = 80;

const NUMERAL = `[${NUMERALS}0-9０-９]`;
const VOLUME_LINE = new RegExp(`^第${NUMERAL}+[卷部](?:$|[\\s：:—-])`);
const CHAPTER_LINE = new RegExp(`^(?:第${NUMERAL}+[章节回]|序章|楔子|尾声|后记|番外${NUMERAL}*)(?:$|[\\s：:—-])`);

export function newVolume(number: number, title = DEFAULT_VOLUME_TITLE): ParsedVolume {
  return {
    volumeId: `vol_${String(number).padStart(3, '0')}`,
    title,
    sortOrder: number,
    chapterCount: 0,
    paragraphs: [],
  };
}

export function addParagraph({ paragraphs }: ParsedVolume, chapterTitle: string, text: string): void {
  paragraphs.push({ ordinal: paragraphs.length + 1, chapterTitle, text });
}

/** The work that these volumes make. */
export function workOf(
  about: Pick<ParsedReferenceWork, 'title' | 'author' | 'sourceFormat'>,
  volumes: ParsedVolume[],
): ParsedReferenceWork {
  const sum = (count: (volume: ParsedVolume) => number) => volumes.reduce((total, volume) => total + count(volume), 0);
  return {
    ...about,
    // A text without headings is one chapter.
    chapterCount: sum((volume) => volume.chapterCount || 1),
    paragraphCount: sum((volume) => volume.paragraphs.length),
    volumes,
  };
}

/** Finds volumes and chapters by the lines that begin them. There is always one volume, though it may be empty. */
export function splitPlainTextToVolumes(rawText: string, bookTitle: string): ParsedVolume[] {
  const volumes: ParsedVolume[] = [];
  let volume = newVolume(1);
  let chapter = '';
  let isAnyChapterSeen = false;
  const close = () => {
    if (volume.paragraphs.length > 0) volumes.push(volume);
  };
  for (const line of linesOf(rawText)) {
    if (line.length <= MAX_VOLUME_LINE && VOLUME_LINE.test(line)) {
      close();
      volume = newVolume(volumes.length + 1, line);
      chapter = '';
    } else if (line.length <= MAX_CHAPTER_LINE && CHAPTER_LINE.test(line)) {
      chapter = line;
      volume.chapterCount++;
      isAnyChapterSeen = true;
      addParagraph(volume, line, line);
    } else {
      addParagraph(volume, chapter || (isAnyChapterSeen ? volume.title : bookTitle), line);
    }
  }
  close();
  return volumes.length > 0 ? volumes : [newVolume(1)];
}

/** The lines that hold anything, without the blanks around them. */
export const linesOf = (text: string) =>
  normalizeLineEnds(text)
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
