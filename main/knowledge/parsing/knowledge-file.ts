import { createHash } from 'node:crypto';
import { posix } from 'node:path';
import type { KbDocFormat, KbDocKind } from '#shared/records/knowledge';
import { cleanMarkdownForPureCopy } from '#shared/text/clean-text';
import { parseSimpleFrontmatter } from '#shared/text/front-matter';
import { normalizeLineEnds } from '#shared/text/line-ends';
import { trimmedText } from '#shared/values';
import { LONG_WORK_WINDOW, type PassageChunk, passageChunks, type SourceParagraph, type WindowSize } from '../passages';
import { decodeBufferSmart, decodeMarkdown } from './decode';
import { parseDocxBuffer } from './docx';
import { importEpubBuffer } from './epub';
import { linesOf, type ParsedVolume, splitPlainTextToVolumes } from './volumes';

/** A file of a mounted folder as it was found. */
export interface KbFileMeta {
  /** The path below the mount's root, with "/" between its names. */
  relPath: string;
  /** The folder part of it; empty at the root. */
  folderPath: string;
  format: KbDocFormat;
  size: number;
  mtimeMs: number;
}

export interface ParsedKbDoc extends Pick<KbFileMeta, 'relPath' | 'folderPath' | 'mtimeMs' | 'size'> {
  title: string;
  format: KbDocFormat;
  docKind: KbDocKind;
  charCount: number;
  paragraphCount: number;
  tags: string[];
  aliases: string[];
  headings: string[];
  /** The whole text of a note; empty for a long work. */
  fullText: string;
  paragraphs: SourceParagraph[];
  /** Made one at a time; they can be read once. */
  chunks: Iterable<PassageChunk>;
  sha256: string;
}

const KB_NOTE_MAX_CHARS = 24_000;
const MAX_HEADINGS = 80;
const MAX_CANVAS_HEADINGS = 60;
const MAX_SEARCHED_HEADINGS = 12;
const MAX_NAME_CHARS = 64;
const NOTE_WINDOW: WindowSize = { targetChars: 700, maxChars: 1000 };

const FORMATS: Record<string, KbDocFormat> = {
  '.md': 'md',
  '.markdown': 'md',
  '.txt': 'txt',
  '.epub': 'epub',
  '.docx': 'docx',
  '.canvas': 'canvas',
};

/** Undefined for files that the knowledge base does not read. */
export const mapExtToFormat = (ext: string): KbDocFormat | undefined => FORMATS[ext.toLowerCase()];

export const computeBufferSha256 = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex');

/** What the reader of a format finds. The rest is the same for all formats. */
interface Content {
  title: string;
  text: string;
  /** By default the length of the text decides. */
  docKind?: KbDocKind;
  tags?: string[];
  aliases?: string[];
  headings: string[];
  paragraphs: SourceParagraph[];
  /** What each passage is found by besides its own text, the title and the path. */
  searched?: string[];
  volumeTitle?: string;
}

/** Returns null when there is nothing to index. */
export async function parseKbFile(file: KbFileMeta, bytes: Buffer): Promise<ParsedKbDoc | null> {
  const { relPath, folderPath, mtimeMs, size, format } = file;
  const baseName = posix.parse(relPath).name.trim() || '未命名资料';
  const content = await READERS[format](bytes, baseName);
  const { title, text, paragraphs, tags = [], aliases = [], searched = [], volumeTitle = '' } = content;
  if (paragraphs.length === 0) return null;
  const docKind = content.docKind ?? (text.length <= KB_NOTE_MAX_CHARS ? 'note' : 'long_work');
  const searchTitle = [title, relPath.replaceAll('/', ' '), ...searched].join(' ');
  return {
    relPath,
    folderPath,
    mtimeMs,
    size,
    title,
    format,
    docKind,
    charCount: text.length || paragraphs.reduce((sum, paragraph) => sum + paragraph.text.length, 0),
    paragraphCount: paragraphs.length,
    tags,
    aliases,
    headings: content.headings.slice(0, format === 'canvas' ? MAX_CANVAS_HEADINGS : MAX_HEADINGS),
    fullText: docKind === 'note' ? text : '',
    paragraphs,
    chunks: passageChunks(searchTitle, volumeTitle, paragraphs, docKind === 'note' ? NOTE_WINDOW : LONG_WORK_WINDOW),
    sha256: computeBufferSha256(bytes),
  };
}

const READERS: Record<KbDocFormat, (bytes: Buffer, baseName: string) => Promise<Content>> = {
  async md(bytes, baseName) {
    const { frontmatter, body } = parseSimpleFrontmatter(await decodeMarkdown(bytes));
    const lines = linesOf(body);
    const headings = lines.map((line) => (headingOf(line) ?? '').replace(/(?<!\s)\s+#+$/, '')).filter(Boolean);
    const title = trimmedText(frontmatter.title) ?? headings[0] ?? baseName;
    const tags = namesIn(frontmatter.tags ?? frontmatter.tag);
    const aliases = namesIn(frontmatter.aliases, frontmatter.alias);
    const searched = [...tags, ...aliases, ...headings.slice(0, MAX_SEARCHED_HEADINGS)];
    return {
      title,
      text: body.trim(),
      tags,
      aliases,
      headings,
      paragraphs: markdownToParagraphs(lines, title),
      searched,
    };
  },

  async txt(bytes, baseName) {
    const text = normalizeLineEnds(await decodeBufferSmart(bytes)).trim();
    const paragraphs = paragraphsOf(splitPlainTextToVolumes(text, baseName));
    const headings = chaptersOf(paragraphs).filter((chapter) => chapter !== baseName);
    return { title: baseName, text, headings, paragraphs };
  },

  async docx(bytes, baseName) {
    const { title, headings, paragraphs, fullText: text } = await parseDocxBuffer(bytes, baseName);
    const searched = headings.slice(0, MAX_SEARCHED_HEADINGS);
    return { title, text, headings, paragraphs, searched, volumeTitle: '正文' };
  },

  async epub(bytes, baseName) {
    const { title, volumes } = await importEpubBuffer(bytes, baseName);
    const paragraphs = paragraphsOf(volumes);
    const headings = chaptersOf(paragraphs);
    return { title, text: '', docKind: 'long_work', headings, paragraphs, volumeTitle: '正文' };
  },

  async canvas(bytes, baseName) {
    // Only whiteboards need the code of books, which takes a while to load.
    const { parseCanvasToTextAndParagraphs } = await import('./canvas');
    const canvas = parseCanvasToTextAndParagraphs(await decodeBufferSmart(bytes), baseName);
    return { ...canvas, title: baseName, docKind: 'note', volumeTitle: canvas.headings.join(' ') };
  },
};

const chaptersOf = (paragraphs: readonly SourceParagraph[]) => [
  ...new Set(paragraphs.map(({ chapterTitle }) => chapterTitle)),
];

/** Each line is a paragraph, cleaned of its marks unless nothing else is in it. */
function markdownToParagraphs(lines: readonly string[], title: string): SourceParagraph[] {
  let chapterTitle = title;
  return lines.map((line, index) => {
    const heading = headingOf(line);
    chapterTitle = heading ?? chapterTitle;
    return { ordinal: index + 1, chapterTitle, text: heading ?? (cleanMarkdownForPureCopy(line) || line) };
  });
}

const headingOf = (line: string) => /^#{1,6}\s+(.+)$/.exec(line)?.[1];

/** Tags or names from front matter, each value a list or a text with commas. */
function namesIn(...values: (string | string[] | undefined)[]): string[] {
  const names = values.flatMap((value = []) => (typeof value === 'string' ? value.split(/[,，]/) : value));
  return [...new Set(names.map((name) => name.trim().replace(/^#/, '')))].filter(
    (name) => name.length >= 1 && name.length <= MAX_NAME_CHARS,
  );
}

/** Numbers the paragraphs of all volumes through. */
const paragraphsOf = (volumes: readonly ParsedVolume[]): SourceParagraph[] =>
  volumes.flatMap(({ paragraphs }) => paragraphs).map((paragraph, index) => ({ ...paragraph, ordinal: index + 1 }));
