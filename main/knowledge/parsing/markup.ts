import { characterEntitiesHtml4 } from 'character-entities-html4';

/**
 * Reads what is needed of XML and HTML without building a tree. Everything goes forward once, so broken or hostile
 * markup costs no more than any other.
 */

type MarkupToken = { text: string } | Tag;

export interface Tag {
  /** The whole tag without its brackets. */
  tag: string;
  /** In small letters, with its prefix. */
  name: string;
  kind: 'open' | 'close' | 'empty';
}

/** Elements of HTML whose content is no text. */
const CODE = ['script', 'style'];

/** The texts and tags of a document, without comments, declarations and the content of the elements named by `unread`. */
export function* markupTokens(markup: string, unread: readonly string[] = CODE): Generator<MarkupToken, void> {
  const closed = new Finder(markup);
  let at = 0;
  while (at < markup.length) {
    const open = markup.indexOf('<', at);
    if (open !== at) yield { text: markup.slice(at, open < 0 ? undefined : open) };
    if (open < 0) return;
    if (markup.startsWith('<!--', open)) {
      const end = closed.find('-->', open + 4);
      if (end >= 0) {
        at = end + 3;
        continue;
      }
    }
    const end = closed.find('>', open);
    // What follows an unfinished tag belongs to it.
    if (end < 0) return;
    at = end + 1;
    const tag = readTag(markup.slice(open + 1, end));
    if (!tag) continue;
    yield tag;
    if (tag.kind !== 'open' || !unread.includes(tag.name)) continue;
    const after = closed.findTagEnd(tag.name, at);
    if (after >= 0) at = after;
  }
}

/** Remembers what no longer occurs, so that it is not searched for again and again up to the end. */
class Finder {
  readonly #missing = new Set<string>();

  constructor(private readonly markup: string) {}

  find(text: string, from: number): number {
    return this.#once(text, () => this.markup.indexOf(text, from));
  }

  /** The position after the closing tag of this name. */
  findTagEnd(name: string, from: number): number {
    return this.#once(`</${name}`, () => {
      const closing = new RegExp(`</${name}\\b[^<>]*>`, 'gi');
      closing.lastIndex = from;
      return closing.test(this.markup) ? closing.lastIndex : -1;
    });
  }

  #once(what: string, search: () => number): number {
    const found = this.#missing.has(what) ? -1 : search();
    if (found < 0) this.#missing.add(what);
    return found;
  }
}

/** Null for declarations, and for a "<" that is followed by no name. */
function readTag(content: string): Tag | null {
  const name = /^\/?([\p{L}_][\p{L}\p{N}_:.-]*)/u.exec(content)?.[1]?.toLowerCase();
  if (!name) return null;
  return { tag: content, name, kind: content.startsWith('/') ? 'close' : content.endsWith('/') ? 'empty' : 'open' };
}

/** The name without its prefix. */
export const localName = ({ name }: Tag) => name.slice(name.indexOf(':') + 1);

export function* tagsOf(markup: string): Generator<Tag, void, undefined> {
  for (const token of markupTokens(markup)) if ('tag' in token && token.kind !== 'close') yield token;
}

/** The first tag of this name, under any prefix. */
export function findTag(markup: string, name: string): Tag | undefined {
  for (const tag of tagsOf(markup)) if (localName(tag) === name) return tag;
  return undefined;
}

export function extractXmlAttr(tag: string, name: string): string | null {
  const [, double, single] = new RegExp(`\\b${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`, 'i').exec(tag) ?? [];
  const value = double ?? single;
  return value === undefined ? null : decodeHtmlEntities(value.trim());
}

/** The text of the first element of this name; empty when there is none. */
export function extractXmlTagText(xml: string, name: string): string {
  const wanted = name.toLowerCase();
  let text: string[] | null = null;
  for (const token of markupTokens(xml)) {
    if ('text' in token) text?.push(token.text);
    else if (text && token.kind === 'close' && token.name === wanted) return plainText(text);
    else if (token.kind === 'open' && token.name === wanted) text ??= [];
  }
  return '';
}

/** The text between tags as one line. */
export const plainText = (texts: readonly string[]) => decodeHtmlEntities(texts.join(' ')).replace(/\s+/g, ' ').trim();

const ENTITIES: [RegExp, string][] = [
  [/&nbsp;|&#160;/gi, ' '],
  [/&lt;/gi, '<'],
  [/&gt;/gi, '>'],
  [/&amp;/gi, '&'],
  [/&quot;/gi, '"'],
  [/&#39;|&apos;/gi, "'"],
];

/** Step by step: in badly made books, entities were escaped twice. */
export function decodeHtmlEntities(text: string): string {
  if (!text.includes('&')) return text;
  return decodeNumericEntities(
    ENTITIES.reduce((decoded, [entity, character]) => decoded.replace(entity, character), decodeNamedEntities(text)),
  );
}

/** All names of HTML 4, as for dashes and quotation marks, but not those whose place in the steps matters. */
const decodeNamedEntities = (text: string) =>
  text.replace(/&(?!nbsp;|amp;)([a-z]+\d*);/gi, (entity, name: string) =>
    Object.hasOwn(characterEntitiesHtml4, name) ? characterEntitiesHtml4[name]! : entity,
  );

const decodeNumericEntities = (text: string) =>
  text.replace(/&#(?:(\d+)|x([\da-fA-F]+));/g, (_, decimal?: string, hexadecimal?: string) =>
    characterOf(decimal ? Number(decimal) : Number.parseInt(hexadecimal!, 16)),
  );

/** Nothing for numbers that are no character. */
export const characterOf = (code: number) =>
  code >= 1 && code <= 0x10ffff && !(code >= 0xd800 && code <= 0xdfff) ? String.fromCodePoint(code) : '';
