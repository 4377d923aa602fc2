/*
 * Offers the assistant a web search tool that turns an RSS answer into a short list of plain-text
 * results. The tool checks the setting and the query, the search fetches the text under a time and
 * size limit, and string scanning picks out the items. A switched-off setting or an answer without
 * text comes back as a message, while a bad query, an abort or an oversized answer throws.
 */
import { timeLimit } from '../../time-limit';
import { type Tool, trimmed } from './arguments';
import { getPublicText } from './public-text';

const SEARCH_ADDRESS = 'https://www.bing.com/search';
const MAX_MS = 12_000;
const MAX_CHARS = 1_000_000;
const MAX_RESULTS = 6;

interface WebSearchResult {
  enabled: boolean;
  results: { title: string; link: string; description: string }[];
  /** Why there is nothing. */
  message?: string;
}

/** Asks a search engine that answers with RSS. It gets the query and nothing of the book. */
export class WebSearch {
  constructor(
    private readonly address = SEARCH_ADDRESS,
    private readonly getText = getPublicText,
  ) {}

  async search(query: string, signal?: AbortSignal): Promise<WebSearchResult> {
    // Encoding keeps a query such as "雨&q=书" from adding a parameter of its own. The address must
    // not already contain a "?".
    const url = `${this.address}?format=rss&q=${encodeURIComponent(query)}`;
    const patience = timeLimit(MAX_MS);
    const { status, text } = await this.getText(url, {
      maxChars: MAX_CHARS,
      tooLong: '联网搜索响应体积过大',
      signal: signal ? AbortSignal.any([signal, patience]) : patience,
    });
    if (text === null) return { enabled: true, results: [], message: `联网搜索请求返回 HTTP ${status}` };
    return { enabled: true, results: readItems(text) };
  }
}

export const WEB_TOOLS: Record<string, Tool> = {
  web_search({ isWebSearchEnabled, webSearch = new WebSearch() }, args, signal) {
    // Comes before the query check, so a switched-off search answers with its message even when
    // the query is missing.
    if (!isWebSearchEnabled()) {
      const message = '联网搜索功能已在设置中关闭。如需使用，请在设置中心开启「允许受控联网搜索」。';
      return { enabled: false, results: [], message } satisfies WebSearchResult;
    }
    const query = trimmed(args.query);
    if (!query || query.length > 300) throw new Error('搜索关键词无效（需 1~300 字符）');
    return webSearch.search(query, signal);
  },
};

function readItems(rss: string): WebSearchResult['results'] {
  const results: WebSearchResult['results'] = [];
  for (let at = 0; results.length < MAX_RESULTS; ) {
    const item = elementIn(rss, 'item', at);
    if (!item) break;
    // Continuing after the closing tag moves the scan forward; an item that is never closed ends
    // it, and the results found so far are kept.
    at = item.end;
    const field = (name: string) => plainText(elementIn(item.content, name)?.content ?? '');
    results.push({ title: field('title'), link: field('link'), description: field('description') });
  }
  return results;
}

/** The next element with this name. A regular expression would take minutes on an answer that never closes one. */
function elementIn(xml: string, name: string, from = 0): { content: string; end: number } | undefined {
  const [opening, closing] = [`<${name}>`, `</${name}>`];
  const start = xml.indexOf(opening, from);
  const end = start < 0 ? -1 : xml.indexOf(closing, start);
  if (end < 0) return;
  return { content: xml.slice(start + opening.length, end), end: end + closing.length };
}

const ENTITIES = [
  ['&amp;', '&'],
  ['&lt;', '<'],
  ['&gt;', '>'],
  ['&quot;', '"'],
  ['&#39;', "'"],
  ['&apos;', "'"],
] as const;

function plainText(value: string): string {
  const text = /^\s*<!\[CDATA\[(.*)\]\]>\s*$/s.exec(value)?.[1] ?? value;
  // "&amp;" is replaced first, so doubly escaped text is fully decoded: "a&amp;lt;b" becomes
  // "a&lt;b", then "a<b".
  return ENTITIES.reduce((result, [entity, character]) => result.replaceAll(entity, character), text).trim();
}
