/**
 * A link ends on its line and before the next "[[": one that is just being typed must not take the text up to a
 * later link with it. What doesn't close is matched all the same, without the last group, so that a text full of
 * "[[" is still read once only.
 */
const WIKI_LINK_RE = /\[\[((?:(?!\[\[)[^\]\n])+)(\]\])?/g;
const EMBED_RE = /!\[\[(?:(?!!?\[\[)[^\]\n])*(\]\])?/g;

interface WikiLink {
  /** From the first bracket to just past the last; an embed's "!" stands before it. */
  from: number;
  to: number;
  embed: boolean;
  /** What stands between the brackets. */
  inner: string;
}

export function findWikiLinks(text: string): WikiLink[] {
  const links: WikiLink[] = [];
  for (const { 0: link, 1: inner, 2: closed, index: from } of text.matchAll(WIKI_LINK_RE)) {
    if (closed) links.push({ from, to: from + link.length, embed: text[from - 1] === '!', inner: inner! });
  }
  return links;
}

/** The note that a link's target names, without folders, heading and ending. */
export function normalizeNoteBasename(target: string): string {
  const path = target.split('#', 1)[0]!.trim();
  const name = path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
  return name.replace(/\.md$/i, '').trim();
}

/** Puts in the place of each link what a reader sees of it. */
export function replaceWikiLinks(text: string | null | undefined): string {
  return (text ?? '').replace(WIKI_LINK_RE, (link, inner: string, closed?: string) => {
    if (!closed) return link;
    const bar = inner.indexOf('|');
    const shown = bar < 0 ? '' : inner.slice(bar + 1).trim();
    return shown || normalizeNoteBasename(bar < 0 ? inner : inner.slice(0, bar));
  });
}

export function removeEmbeds(text: string): string {
  return text.replace(EMBED_RE, (embed, closed?: string) => (closed ? '' : embed));
}

/** The notes that a text links to, each once, in order; embeds don't count. */
export function extractWikiLinks(text: string | null | undefined): string[] {
  const names = findWikiLinks(text ?? '')
    .filter((link) => !link.embed)
    .map((link) => normalizeNoteBasename(link.inner.split('|', 1)[0]!));
  return [...new Set(names)].filter(Boolean);
}
