import { posix } from 'node:path';
import { attempt } from '../../attempt';
import { type Archive, openArchive } from './archive';
import {
  decodeHtmlEntities,
  extractXmlAttr,
  extractXmlTagText,
  findTag,
  localName,
  markupTokens,
  plainText,
  tagsOf,
} from './markup';
import { addParagraph, linesOf, newVolume, type ParsedReferenceWork, workOf } from './volumes';

const EPUB_LIMITS = {
  label: 'EPUB',
  maxEntries: 2000,
  maxEntryBytes: 10 * 1024 * 1024,
  maxTotalBytes: 120 * 1024 * 1024,
};

/** Several times as many as the longest novels have. Each takes far more room once it is indexed than in the file. */
const MAX_PARAGRAPHS = 1_000_000;

export async function importEpubBuffer(bytes: Buffer, fallbackTitle: string): Promise<ParsedReferenceWork> {
  const archive = await openArchive(bytes, EPUB_LIMITS);
  const { path, opf } = await readPackage(archive);
  // A small file could name the same page a million times.
  const spine = spineOf(opf).slice(0, archive.names.length);
  const pages = spine.map((href) => posix.join(posix.dirname(path), href));
  const encrypted = await encryptedFiles(archive);
  if (pages.some((page) => encrypted.has(page))) throw new Error('EPUB 的正文已加密，只能用购书平台自己的阅读器打开');
  const volume = newVolume(1);
  for (const page of pages) {
    for (const html of chaptersIn((await archive.read(page)) ?? '')) {
      const { heading, lines } = htmlToParagraphs(html);
      if (lines.length === 0) continue;
      volume.chapterCount++;
      const chapter = heading || `第 ${volume.chapterCount} 节`;
      for (const line of lines) addParagraph(volume, chapter, line);
    }
    if (volume.paragraphs.length > MAX_PARAGRAPHS) throw new Error('EPUB 的段落过多（超过 100 万段），已拒绝解析');
  }
  if (volume.paragraphs.length === 0) throw new Error('EPUB 中未提取到有效正文段落');
  const title = extractXmlTagText(opf, 'dc:title') || fallbackTitle;
  return workOf({ title, author: extractXmlTagText(opf, 'dc:creator'), sourceFormat: 'epub' }, [volume]);
}

/** The document that lists the files of the book and their order. */
async function readPackage(archive: Archive): Promise<{ path: string; opf: string }> {
  const container = (await archive.read('META-INF/container.xml')) ?? '';
  const rootfile = findTag(container, 'rootfile');
  const named = rootfile && extractXmlAttr(rootfile.tag, 'full-path');
  const path = named || archive.names.find((name) => /\.opf$/i.test(name));
  if (!path) throw new Error('EPUB 缺少 OPF 清单文件，无法解析书籍结构');
  const opf = await archive.read(path);
  if (opf === null) throw new Error(`找不到 OPF 文件: ${path}`);
  return { path, opf };
}

/** What only the reader of the shop can open. Fonts are often among it, in books that are open otherwise. */
async function encryptedFiles(archive: Archive): Promise<Set<string>> {
  const files = new Set<string>();
  for (const tag of tagsOf((await archive.read('META-INF/encryption.xml')) ?? '')) {
    if (localName(tag) === 'cipherreference') files.add(decodedPath(extractXmlAttr(tag.tag, 'URI') ?? ''));
  }
  return files;
}

/** The text documents of the book in reading order. */
function spineOf(opf: string): string[] {
  const manifest = new Map<string, { href: string; isHtml: boolean }>();
  const spine: string[] = [];
  for (const tag of tagsOf(opf)) {
    if (localName(tag) === 'itemref') spine.push(extractXmlAttr(tag.tag, 'idref') ?? '');
    if (localName(tag) !== 'item') continue;
    const id = extractXmlAttr(tag.tag, 'id');
    const href = extractXmlAttr(tag.tag, 'href')?.replace(/[?#].*$/s, '');
    if (!id || !href) continue;
    const isHtml = /html/i.test(extractXmlAttr(tag.tag, 'media-type') ?? '') || /\.(xhtml|html?)$/i.test(href);
    manifest.set(id, { href: decodedPath(href), isHtml });
  }
  return spine.flatMap((id) => {
    const item = manifest.get(id);
    return item?.isHtml ? [item.href] : [];
  });
}

const decodedPath = (href: string) => attempt(() => decodeURIComponent(href)) ?? href;

/**
 * Most pages are one chapter, but converters put up to a whole book into one. There, each heading as high as the first
 * begins a chapter, unless it follows another at once: a chapter may have its number and its name in two.
 */
export function chaptersIn(page: string): string[] {
  const level = /<h([1-3])\b/i.exec(page)?.[1];
  if (!level) return [page];
  const start = new RegExp(`(?=<h[1-${level}]\\b)(?<!</h\\d>(?:\\s*</?\\w[^<>]{0,99}>){0,4}\\s*)`, 'i');
  const [before, first = '', ...others] = page.split(start);
  return [before + first, ...others];
}

const HEADING = /^h[1-3]$/;
/** In their texts a line break of the file is a blank. Elsewhere it may be all that divides two texts. */
const WRAPPED = /^(p|h[1-6]|li|d[td]|t[dh])$/;
const BLOCK = /^(p|h[1-6]|li|d[tdl]|t[dhr]|[uo]l|div|pre|table|(fig)?caption|section|blockquote)$/;
/** The reading above characters, which would stand between them. */
const READING = /^r[tp]$/;

/** The heading of a page and its lines, among which the heading stands too. A picture in its place has no text. */
export function htmlToParagraphs(html: string): { heading: string; lines: string[] } {
  const texts: string[] = [];
  let heading = '';
  let open: string[] | null = null;
  let isWrapped = false;
  let isReading = false;
  let isInBody = !findTag(html, 'body');
  for (const token of markupTokens(html)) {
    if (!isInBody) {
      isInBody = 'tag' in token && token.name === 'body';
      continue;
    }
    if ('text' in token) {
      if (isReading) continue;
      texts.push(isWrapped ? token.text.replace(/\s+/g, ' ') : token.text);
      open?.push(token.text);
      continue;
    }
    const { name, kind } = token;
    if (name === 'body' && kind === 'close') break;
    if (HEADING.test(name) && !heading) {
      if (kind === 'open') open ??= [];
      else if (kind === 'close' && open) {
        heading = plainText(open);
        open = null;
      }
    }
    if (READING.test(name)) isReading = kind === 'open';
    else if (name === 'ruby' || BLOCK.test(name)) isReading = false;
    if (BLOCK.test(name)) {
      // One that opens here begins within such a text, or after one that was never closed.
      if (isWrapped || kind === 'close') texts.push('\n');
      isWrapped = kind === 'open' && WRAPPED.test(name);
    }
    if (name === 'br' && kind !== 'close') texts.push('\n');
  }
  return {
    heading: heading || extractXmlTagText(html, 'title'),
    lines: linesOf(decodeHtmlEntities(texts.join(''))).map((line) => line.replace(/\s+/g, ' ')),
  };
}
