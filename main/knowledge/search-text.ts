import { Converter } from 'opencc-js/t2cn';
import { splitsCharacter } from '#shared/text/cut';

/**
 * One form for all texts that are indexed and all questions that are asked about them, so that both Chinese scripts,
 * wide and narrow characters, capitals and small letters meet. Indexes keep what these functions return: another
 * answer for the same text makes an existing index miss.
 */

/** How much text (UTF-16 units) the segmenter gets at once. Beyond 65,536 units it takes a hundred times as long. */
const SEGMENTER_SLICE = 2000;
const MAX_TERMS = 36;
const MAX_WORD = 24;
const MAX_SNIPPET_CHARS = 220;

const WORD = /[\p{L}\p{N}]+/gu;
const ONE_WORD = /^[\p{L}\p{N}]+$/u;
const HAN_RUN = /\p{Script=Han}{2,}/gu;
const ASCII_WORD = /^[a-z0-9]+$/;
/** Half of a character counts as part of a word. */
const SEPARATOR = /[^\p{L}\p{N}\p{M}\p{Cs}]/u;

const QUESTION_MARKS = /[？?！!。，、；："'（）()【】[\]]+/g;
const QUESTION_FRAMING =
  /^(?:请问|帮我找一下|帮我找|找一下|想找一下|我想找|我想看|我想参考|想参考|能不能找|有没有|有哪些|有什么|哪些|哪位|什么|怎样|怎么|如何)+/;
const TRAILING_META = /的?(?:情节|桥段|场景|片段|案例|例子|人设|角色|人物|设定|资料|内容|参考|写法|描写|设计)+$/;
const STOP_TOKENS = new Set(
  (
    '的 了 是 有 在 和 与 或 被 把 将 会 能 可以 谁 怎么 什么 哪些 哪位 为何 如何 是否 为什么 请问 一下 这个 那个 一些 一点 之类 ' +
    '相关 关于 比如 例如 作品 小说 书中 故事 情节 桥段 人物 角色 人设 设定 参考'
  ).split(' '),
);
const BIGRAM_STOPS = /[的了有是]/;

let toSimplified: ((text: string) => string) | undefined;
let segmenter: Intl.Segmenter | undefined;

export function normalizeTextV2(text: unknown): string {
  if (typeof text !== 'string') return '';
  // Of the converter's tables for traditional script, only the one of Taiwan knows 著 as a particle (带着).
  toSimplified ??= Converter({ from: 'tw', to: 'cn' });
  return collapse(toSimplified(text.normalize('NFKC').toLowerCase()));
}

/** A question without its polite beginning and without closing words that name only a kind of material. */
export function extractQueryCore(rawQuery: string): string {
  const query = collapse(normalizeTextV2(rawQuery).replace(QUESTION_MARKS, ' '));
  const asked = query.replace(QUESTION_FRAMING, '').trim();
  const core = asked.replace(TRAILING_META, '').trim();
  return (core.length >= 2 ? core : asked) || query;
}

/** The words and pairs of Chinese characters of a normalised text, each once. A search for one of them finds it. */
export function tokensOf(normalized: string): string[] {
  const tokens = new Set<string>();
  eachWord(normalized, (word) => {
    if ((word.length >= 2 && word.length <= MAX_WORD) || ASCII_WORD.test(word)) tokens.add(word);
  });
  for (const pair of hanPairs(normalized)) tokens.add(pair);
  return [...tokens];
}

export function extractSearchTermsV2(rawQuery: string): string[] {
  const core = extractQueryCore(rawQuery);
  const terms = new Set<string>();
  eachWord(core, (word) => {
    if (word.length >= 2 && !STOP_TOKENS.has(word)) terms.add(word);
  });
  for (const pair of hanPairs(core)) if (!STOP_TOKENS.has(pair) && !BIGRAM_STOPS.test(pair)) terms.add(pair);
  return [...terms].slice(0, MAX_TERMS);
}

/** An expression for FTS5 that finds texts with any of the terms. Null when no term can be searched. */
export function buildFtsMatchExpression(terms: readonly string[]): string | null {
  const usable = terms.map((term) => term.replaceAll('"', '').trim()).filter((term) => term.length >= 2);
  return usable.length > 0 ? usable.map((term) => `"${term}"`).join(' OR ') : null;
}

/** The part of a text around the phrase, or else around the first term that occurs in it. */
export function buildExcerptSnippet(rawText: string, terms: readonly string[], phrase?: string): string {
  const text = collapse(rawText);
  if (text.length <= MAX_SNIPPET_CHARS) return text;
  const normalized = normalizeTextV2(text);
  // Parts of the phrase may stand far before it.
  const wanted = phrase && normalized.includes(phrase) ? [phrase] : terms;
  const found = wanted.map((term) => normalized.indexOf(term)).filter((position) => position >= 0);
  const best = found.length > 0 ? Math.min(...found) : 0;
  // The normalised text may be a little longer than the shown one.
  const start = wholeCharacter(text, Math.max(0, Math.min(best, text.length) - 48));
  const end = wholeCharacter(text, Math.min(text.length, start + MAX_SNIPPET_CHARS));
  if (best === 0) return `${text.slice(0, wholeCharacter(text, MAX_SNIPPET_CHARS)).trimEnd()}…`;
  return `${start > 0 ? '…' : ''}${text.slice(start, end).trim()}${end < text.length ? '…' : ''}`;
}

/** A paragraph's number as a model or a person writes it: 12, "12" or "p012". */
export function parseOrdinalInput(value: unknown): number | null {
  const digits = typeof value === 'string' ? /^(?:p0*)?(\d+)$/i.exec(value.trim())?.[1] : undefined;
  const number = typeof value === 'number' && Number.isFinite(value) ? Math.trunc(value) : Number(digits ?? 0);
  return number >= 1 && Number.isFinite(number) ? number : null;
}

const collapse = (text: string) => text.replace(/\s+/g, ' ').trim();
const wholeCharacter = (text: string, offset: number) => (splitsCharacter(text, offset) ? offset - 1 : offset);

/** Visits the runs of letters and digits within the words that the segmenter finds. */
function eachWord(text: string, visit: (word: string) => void): void {
  segmenter ??= new Intl.Segmenter('zh-CN', { granularity: 'word' });
  for (let from = 0; from < text.length; ) {
    const to = sliceEnd(text, from);
    for (const { segment } of segmenter.segment(text.slice(from, to))) {
      // Most segments are one character, which is a word only when it is a Latin letter or a digit.
      if (segment.length === 1 ? isAsciiWord(segment) : ONE_WORD.test(segment)) visit(segment);
      else if (segment.length > 1) segment.match(WORD)?.forEach(visit);
    }
    from = to;
  }
}

const isAsciiWord = (character: string) =>
  (character >= 'a' && character <= 'z') || (character >= '0' && character <= '9');

/** Where the segmenter can stop without cutting a word: after the last separator of the slice. */
function sliceEnd(text: string, from: number): number {
  const limit = from + SEGMENTER_SLICE;
  if (limit >= text.length) return text.length;
  for (let end = limit; end > from + SEGMENTER_SLICE / 2; end--) if (SEPARATOR.test(text[end - 1]!)) return end;
  return wholeCharacter(text, limit);
}

/** Every two Chinese characters that stand side by side. */
export function* hanPairs(text: string): Generator<string> {
  for (const [run] of text.matchAll(HAN_RUN)) {
    let last = '';
    for (const character of run) {
      if (last) yield last + character;
      last = character;
    }
  }
}
