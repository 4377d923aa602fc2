import { createHash } from 'node:crypto';
import { posix } from 'node:path';
import type { KbDocFormat, KbDocKind } from '#shared/records/knowledge';
import { cleanMarkdownForPureCopy } from '#shared/text/clean-text';
import { parseFrontmatterAliases, parseSimpleFrontmatter } from '#shared/text/front-matter';
import { normalizeLineEnds } from '#shared/text/line-ends';
import { trimmedText } from '#shared/values';
import { LONG_WORK_WINDOW, type PassageChunk, passageChunks, type SourceParagraph, type WindowSize } from '../passages';
import { decodeBufferSmart } from './decode';
import { parseDocxBuffer } from './docx';
import { importEpubBuffer } from './epub';
import { type ParsedVolume, splitPlainTextToVolumes } from './volumes';

/** A file of a mounted folder as it was found. */
export interface KbFileMeta {
  /** Where the file really lies. */
  fullPath: string;
  /** The path below the mount's root, with "/" between its names. */
  relPath: string;
  /** The folder part of it; empty at the root. */
  folderPath: string;
  ext: string;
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
  docKind: KbDocKind;
  tags?: string[];
  aliases?: string[];
  headings: string[];
  paragraphs: SourceParagraph[];
  /** Words that each passage is found by besides its own. */
  searchTitle: string;
  volumeTitle?: string;
}

/** Returns null when there is nothing to index. */
export async function parseKbFile(file: KbFileMeta, bytes: Buffer): Promise<ParsedKbDoc | null> {
  const { relPath, folderPath, mtimeMs, size, format } = file;
  const baseName = posix.parse(relPath).name.trim() || '未命名资料';
  const content = await READERS[format](bytes, baseName, relPath.replaceAll('/', ' '));
  if (!content || content.paragraphs.length === 0) return null;
  const { docKind, text, paragraphs, searchTitle, volumeTitle = '' } = content;
  const window = docKind === 'note' ? NOTE_WINDOW : LONG_WORK_WINDOW;
  return {
    relPath,
    folderPath,
    mtimeMs,
    size,
    title: content.title,
    format,
    docKind,
    charCount: text.length || paragraphs.reduce((sum, paragraph) => sum + paragraph.text.length, 0),
    paragraphCount: paragraphs.length,
    tags: content.tags ?? [],
    aliases: content.aliases ?? [],
    headings: content.headings.slice(0, format === 'canvas' ? MAX_CANVAS_HEADINGS : MAX_HEADINGS),
    fullText: docKind === 'note' ? text : '',
    paragraphs,
    chunks: passageChunks(searchTitle, volumeTitle, paragraphs, window),
    sha256: computeBufferSha256(bytes),
  };
}

type Reader = (bytes: Buffer, baseName: string, pathLabel: string) => Promise<Content | null>;

const READERS: Record<KbDocFormat, Reader> = {
  async md(bytes, baseName, pathLabel) {
    const raw = await decodeBufferSmart(bytes);
    const { frontmatter, body } = parseSimpleFrontmatter(raw);
    const text = body.trim();
    if (!text) return null;
    const tags = normalizeStringList(frontmatter.tags ?? frontmatter.tag);
    const named = normalizeStringList(frontmatter.aliases ?? frontmatter.alias);
    const aliases = [...new Set([...parseFrontmatterAliases(raw), ...named])];
    const headings = extractMarkdownHeadings(text);
    const title = trimmedText(frontmatter.title) ?? headings[0] ?? baseName;
    const searched = headings.slice(0, MAX_SEARCHED_HEADINGS);
    return {
      title,
      text,
      docKind: kindOf(text),
      tags,
      aliases,
      headings,
      paragraphs: markdownToParagraphs(text, title),
      searchTitle: [title, pathLabel, ...tags, ...aliases, ...searched].join(' ').trim(),
    };
  },

  async txt(bytes, baseName, pathLabel) {
    const text = normalizeLineEnds(await decodeBufferSmart(bytes)).trim();
    const paragraphs = flattenAndRenumberVolumeParagraphs(splitPlainTextToVolumes(text, baseName));
    return {
      title: baseName,
      text,
      docKind: kindOf(text),
      headings: chaptersOf(paragraphs).filter((chapter) => chapter !== baseName),
      paragraphs,
      searchTitle: `${baseName} ${pathLabel}`,
    };
  },

  async docx(bytes, baseName, pathLabel) {
    const { title, headings, paragraphs, fullText } = await parseDocxBuffer(bytes, baseName);
    const names = headings.map(({ text }) => text);
    return {
      title,
      text: fullText,
      docKind: kindOf(fullText),
      headings: names,
      paragraphs: paragraphs.map(({ ordinal, chapterTitle, text }) => ({ ordinal, chapterTitle, text })),
      searchTitle: [title, pathLabel, ...names.slice(0, MAX_SEARCHED_HEADINGS)].join(' '),
      volumeTitle: '正文',
    };
  },

  async epub(bytes, baseName, pathLabel) {
    const { title, volumes } = await importEpubBuffer(bytes, baseName);
    const paragraphs = flattenAndRenumberVolumeParagraphs(volumes);
    return {
      title,
      text: '',
      docKind: 'long_work',
      headings: chaptersOf(paragraphs),
      paragraphs,
      searchTitle: `${title} ${pathLabel}`,
      volumeTitle: '正文',
    };
  },

  async canvas(bytes, baseName, pathLabel) {
    // Only whiteboards need the code of books, which takes a while to load.
    const { parseCanvasToTextAndParagraphs } = await import('./canvas');
    const canvas = parseCanvasToTextAndParagraphs(await decodeBufferSmart(bytes), baseName);
    if (!canvas.fullText) return null;
    return {
      ...canvas,
      text: canvas.fullText,
      docKind: 'note',
      searchTitle: `${baseName} ${pathLabel}`,
      volumeTitle: canvas.headings.join(' '),
    };
  },
};

const kindOf = (text: string): KbDocKind => (text.length <= KB_NOTE_MAX_CHARS ? 'note' : 'long_work');

const chaptersOf = (paragraphs: readonly SourceParagraph[]) =>
  [...new Set(paragraphs.map(({ chapterTitle }) => chapterTitle))].filter(Boolean);

function extractMarkdownHeadings(body: string): string[] {
  return normalizeLineEnds(body)
    .split('\n')
    .map((line) => (headingOf(line.trim()) ?? '').replace(/(?<!\s)\s+#+$/, '').trim())
    .filter(Boolean);
}

/** Each line is a paragraph, cleaned of its marks unless nothing else is in it. */
function markdownToParagraphs(body: string, fallbackTitle: string): SourceParagraph[] {
  const paragraphs: SourceParagraph[] = [];
  let chapterTitle = fallbackTitle;
  for (const line of normalizeLineEnds(body).split('\n')) {
    const raw = line.trim();
    if (!raw) continue;
    const heading = headingOf(raw);
    if (heading) chapterTitle = heading;
    const text = heading ?? (cleanMarkdownForPureCopy(raw) || raw);
    paragraphs.push({ ordinal: paragraphs.length + 1, chapterTitle, text });
  }
  return paragraphs;
}

const headingOf = (line: string) => /^#{1,6}\s+(.+)$/.exec(line)?.[1];

/** Tags or names from front matter: a list, or a text with commas. */
function normalizeStringList(value: unknown): string[] {
  const items: unknown[] = Array.isArray(value) ? value : typeof value === 'string' ? value.split(/[,，]/) : [];
  const names = items.map((item) => String(item).trim().replace(/^#/, ''));
  return [...new Set(names)].filter((name) => name.length >= 1 && name.length <= MAX_NAME_CHARS);
}

function flattenAndRenumberVolumeParagraphs(volumes: readonly ParsedVolume[]): SourceParagraph[] {
  return volumes
    .flatMap(({ title, paragraphs }) => paragraphs.map((paragraph) => ({ title, paragraph })))
    .map(({ title, paragraph: { chapterTitle, text } }, at) => ({
      ordinal: at + 1,
      chapterTitle: chapterTitle || title,
      text,
    }));
}
