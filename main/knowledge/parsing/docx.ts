import { MAX_REFERENCE_FILE_BYTES } from '../../sources';
import type { SourceParagraph } from '../passages';
import { type Archive, openArchive } from './archive';
import { characterOf, markupTokens, type Tag, tagsOf } from './markup';
import { linesOf } from './volumes';

interface DocxDocument {
  title: string;
  headings: string[];
  paragraphs: SourceParagraph[];
  /** Headings begin with "#" as in Markdown; blank lines lie between the paragraphs. */
  fullText: string;
}

const DOCX_LIMITS = {
  label: 'DOCX',
  maxEntries: 2000,
  maxEntryBytes: 20 * 1024 * 1024,
  maxTotalBytes: 80 * 1024 * 1024,
};
/** How much of a part is searched for declarations, which stand at its beginning. */
const DECLARATION_CHARS = 8192;
const WORD_NAMESPACES = [
  'http://schemas.openxmlformats.org/wordprocessingml/2006/main',
  'http://purl.oclc.org/ooxml/wordprocessingml/main',
];

/** How files of the older Word begin. A document with a password is put into such a file. */
const OLD_CONTAINER = Buffer.from('d0cf11e0', 'hex');

/** Word in the browser calls it document2.xml. */
const MAIN_PART = /^word\/document\d*\.xml$/i;

/** The heading levels of styles by their ids. */
type Styles = ReadonlyMap<string, number>;

export async function parseDocxBuffer(bytes: Buffer, fallbackTitle: string): Promise<DocxDocument> {
  if (bytes.length > MAX_REFERENCE_FILE_BYTES) throw new Error('DOCX 文件大小超过 64MB 安全上限');
  if (bytes.subarray(0, OLD_CONTAINER.length).equals(OLD_CONTAINER)) {
    throw new Error('DOCX 设有打开密码，或者其实是旧版的 .doc，请在 Word 里去掉密码，另存为 .docx');
  }
  const archive = await openArchive(bytes, DOCX_LIMITS);
  const xml = await readPart(archive, archive.names.find((name) => MAIN_PART.test(name)) ?? '');
  if (xml === null) throw new Error('DOCX 缺少 word/document.xml 正文内容');
  const styles = await readStyles(archive);

  const document: DocxDocument = { title: '', headings: [], paragraphs: [], fullText: '' };
  const sections: string[] = [];
  let chapterTitle = fallbackTitle;
  for (const { text: raw, level } of paragraphsOf(xml, styles)) {
    const text = level ? raw.replace(/\s+/g, ' ') : raw;
    if (level) {
      if (level === 1) document.title ||= text;
      chapterTitle = text;
      document.headings.push(text);
    }
    document.paragraphs.push({ ordinal: document.paragraphs.length + 1, chapterTitle, text });
    sections.push(level ? `${'#'.repeat(level)} ${text}` : text);
  }
  document.title ||= fallbackTitle;
  document.fullText = sections.join('\n\n');
  return document;
}

/** Without its styles a document can still be read. */
async function readStyles(archive: Archive): Promise<Styles> {
  try {
    return parseDocxStylesMap((await readPart(archive, 'word/styles.xml')) ?? '');
  } catch {
    return new Map();
  }
}

async function readPart(archive: Archive, name: string): Promise<string | null> {
  const xml = await archive.read(name);
  if (xml && /<!(DOCTYPE|ENTITY)/i.test(xml.slice(0, DECLARATION_CHARS))) {
    throw new Error('DOCX XML 包含受禁用的 DTD/实体声明，已拒绝解析');
  }
  return xml;
}

function parseDocxStylesMap(stylesXml: string): Styles {
  const word = new WordNames(stylesXml);
  const styles = new Map<string, number>();
  let style: { id: string; name?: string; outline?: number } | null = null;
  // Without a prefix, a style has the same name as a style sheet in HTML.
  for (const token of markupTokens(stylesXml, [])) {
    if ('text' in token) continue;
    const name = word.localName(token);
    if (name === 'style' && token.kind === 'open') {
      style ??= { id: word.attribute(token, 'styleId') ?? '' };
    } else if (name === 'style' && token.kind === 'close' && style) {
      const level =
        inferHeadingLevelFromStyleName(style.id) ?? inferHeadingLevelFromStyleName(style.name) ?? style.outline;
      if (style.id && level) styles.set(style.id, level);
      style = null;
    } else if (style && name === 'name' && token.kind !== 'close') {
      style.name ??= word.attribute(token, 'val') ?? '';
    } else if (style && name === 'outlinelvl' && token.kind !== 'close') {
      style.outline ??= outlineLevel(word.attribute(token, 'val'));
    }
  }
  return styles;
}

/**
 * Elements of a paragraph whose texts are not part of it: passages deleted or moved elsewhere, codes of fields, and the
 * pinyin above characters, which would stand between them.
 */
const HIDDEN = ['del', 'movefrom', 'instrtext', 'rt'];
/** Word writes a text box twice: the second time for programs that know only its older form. */
const OLDER_FORM = 'mc:fallback';

function* paragraphsOf(xml: string, styles: Styles): Generator<{ text: string; level?: number }> {
  const word = new WordNames(xml);
  let texts: string[] | null = null;
  let level: number | undefined;
  /** Whether the paragraph's first properties have been read. */
  let isLevelKnown = false;
  /** The element that is being passed over, up to its end. */
  let skipped: string | null = null;
  let isText = false;
  let outline: number | undefined;
  let style: string | null = null;
  /** The paragraphs that text boxes hang on. They go on after the paragraphs of the box. */
  const interrupted: { texts: string[] | null; level?: number }[] = [];

  for (const token of markupTokens(xml, [OLDER_FORM])) {
    if ('text' in token) {
      if (isText) texts?.push(decodeXmlEntities(token.text));
      continue;
    }
    const name = word.localName(token);
    const { kind } = token;
    if (!name) continue;
    if (name === 'txbxcontent' && kind !== 'empty' && !skipped) {
      if (kind === 'open') interrupted.push({ texts, level });
      const resumed = kind === 'close' ? interrupted.pop() : undefined;
      texts = resumed?.texts ?? null;
      level = resumed?.level;
      isLevelKnown = true;
    } else if (!texts) {
      if (name !== 'p' || kind !== 'open') continue;
      texts = [];
      level = outline = undefined;
      style = null;
      isLevelKnown = false;
    } else if (skipped) {
      if (skipped === 'ppr' && kind !== 'close' && !isLevelKnown) {
        if (name === 'outlinelvl') outline ??= outlineLevel(word.attribute(token, 'val'));
        if (name === 'pstyle') style ??= word.attribute(token, 'val');
      }
      if (name !== skipped || kind !== 'close') continue;
      if (skipped === 'ppr' && !isLevelKnown) {
        isLevelKnown = true;
        level = outline ?? (style === null ? undefined : (styles.get(style) ?? inferHeadingLevelFromStyleName(style)));
      }
      skipped = null;
    } else if (name === 'p' && kind === 'close') {
      const text = tidyLines(texts.join(''));
      if (text) yield { text, level };
      texts = null;
      isText = false;
    } else if (kind === 'open' && (name === 'ppr' || HIDDEN.includes(name))) {
      skipped = name;
    } else if (name === 't') {
      isText = kind === 'open';
    } else if (kind !== 'close' && name === 'tab') {
      texts.push('\t');
    } else if (kind !== 'close' && (name === 'br' || name === 'cr')) {
      texts.push('\n');
    } else if (kind !== 'close' && name === 'nobreakhyphen') {
      texts.push('-');
    }
  }
}

const tidyLines = (text: string) =>
  linesOf(text)
    .map((line) => line.replace(/[ \t]+/g, ' '))
    .join('\n');

const outlineLevel = (value: string | null) => (value && /^[0-5]$/.test(value) ? Number(value) + 1 : undefined);

export function inferHeadingLevelFromStyleName(value: string | undefined): number | undefined {
  const name = value?.trim() ?? '';
  const digit = /^(?:heading|title|h|标题|大纲)\s*([1-6])$/i.exec(name)?.[1];
  if (digit) return Number(digit);
  return /^title$/i.test(name) ? 1 : undefined;
}

/** The names of the format under whatever prefix the document gives them. */
class WordNames {
  readonly #prefix: string;

  constructor(xml: string) {
    this.#prefix = detectWordNsPrefix(xml).toLowerCase();
  }

  /** In small letters; null for elements of other formats. */
  localName({ name }: Tag): string | null {
    return name.startsWith(this.#prefix) ? name.slice(this.#prefix.length) : null;
  }

  attribute({ tag }: Tag, name: string): string | null {
    const read = (full: string) => {
      const [, double, single] = new RegExp(`(?<=^|\\s)${full}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`, 'i').exec(tag) ?? [];
      return double ?? single;
    };
    const value = read(this.#prefix + name) ?? read(name);
    return value === undefined ? null : decodeXmlEntities(value.trim());
  }
}

/** The prefix with its colon; empty when the format is the default. */
function detectWordNsPrefix(xml: string): string {
  const [root] = tagsOf(xml);
  for (const [, prefix = '', double, single] of root?.tag.matchAll(
    /\sxmlns(?::([\w.-]+))?\s*=\s*(?:"([^"]*)"|'([^']*)')/g,
  ) ?? []) {
    if (WORD_NAMESPACES.includes((double ?? single ?? '').trim().toLowerCase())) return prefix && `${prefix}:`;
  }
  return 'w:';
}

const NAMED_XML_ENTITIES: Record<string, string> = { lt: '<', gt: '>', amp: '&', quot: '"', apos: "'", nbsp: ' ' };

/** Each entity once: what it stands for is not read again. */
export const decodeXmlEntities = (text: string) =>
  text.replace(
    /&(?:(lt|gt|amp|quot|apos|nbsp)|#(\d+)|#x([\da-fA-F]+));/g,
    (_, name?: string, decimal?: string, hex?: string) =>
      name ? NAMED_XML_ENTITIES[name]! : characterOf(decimal ? Number(decimal) : Number.parseInt(hex!, 16)),
  );
