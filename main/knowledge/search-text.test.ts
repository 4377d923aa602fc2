import { expect, test } from 'vitest';
import { passageChunks } from './passages';
import {
  buildExcerptSnippet,
  buildFtsMatchExpression,
  extractQueryCore,
  extractSearchTermsV2,
  normalizeTextV2,
  parseOrdinalInput,
  tokensOf,
} from './search-text';

const tokensIn = (text: string) => tokensOf(normalizeTextV2(text));

test.each([
  ['ＡＢＣ　１２３', 'abc 123'],
  ['  風裡帶著雨，\n頭髮與發現 ', '风里带着雨, 头发与发现'],
  ['著作、程序和乾坤', '著作、程序和乾坤'],
  [12, ''],
  [null, ''],
])('%j is indexed as %j', (text, normalized) => {
  expect(normalizeTextV2(text)).toBe(normalized);
});

test.each([
  ['林舟推开门。', '开门 林舟 舟推 推开'],
  ['GPT-4 prompts', 'gpt 4 prompts'],
  ['a1 b，3.14', 'a1 b 3 14'],
  ['雨雨雨', '雨雨'],
  ['长'.repeat(30), '长长'],
  ['x'.repeat(30), 'x'.repeat(30)],
  ['𠮷野家', '𠮷 野家 𠮷野'],
  ['「」！？', ''],
])('the tokens of %j', (text, tokens) => {
  expect(tokensIn(text).join(' ')).toBe(tokens);
});

test('a text without any punctuation has the tokens of its parts, and costs no more', () => {
  const words = '灯火照着旧城墙';
  const tokens = tokensIn(words.repeat(20_000));
  expect(tokens).toEqual(expect.arrayContaining(tokensIn(words)));
  expect(tokens.every((token) => !/\p{Cs}/u.test(token))).toBe(true);
  expect(tokensIn('𠮷'.repeat(5001)).every((token) => !/\p{Cs}/u.test(token))).toBe(true);
}, 5000);

test.each([
  ['请问有没有关于战斗的场景', '关于战斗', '战斗 于战'],
  ['請問有沒有關於戰鬥的場景？', '关于战斗', '战斗 于战'],
  ['打斗场景', '打斗', '打斗'],
  ['场景', '场景', '场景'],
  ['请问有没有', '请问有没有', '没有'],
  ['请问', '请问', ''],
  ['「雨夜」的桥段、描写', '「雨夜」的桥段', '雨夜'],
  ['？！ 。', '', ''],
  ['GPT-4 prompts', 'gpt-4 prompts', 'gpt prompts'],
])('%j asks for %j', (query, core, terms) => {
  expect(extractQueryCore(query)).toBe(core);
  expect(extractSearchTermsV2(query).join(' ')).toBe(terms);
});

test('a question has at most 36 terms, words before pairs', () => {
  const terms = extractSearchTermsV2(`apple ${Array.from({ length: 60 }, (_, at) => `w${at}`).join(' ')}`);
  expect([terms.length, terms[0]]).toEqual([36, 'apple']);
});

test.each([
  [['雨夜', '灯"火'], '"雨夜" OR "灯火"'],
  [['雨', '"'], null],
  [[], null],
])('%j are searched as %j', (terms, expression) => {
  expect(buildFtsMatchExpression(terms)).toBe(expression);
});

test('an excerpt shows the first term that occurs', () => {
  const text = (before: number, length: number) => `${'一'.repeat(before)}灯火${'二'.repeat(length - before - 2)}`;
  expect(buildExcerptSnippet(text(100, 219), ['灯火'])).toBe(text(100, 219));
  expect(buildExcerptSnippet(text(300, 1000), ['没有', '灯火'])).toBe(`…${text(300, 1000).slice(252, 472)}…`);
  expect(buildExcerptSnippet(text(0, 1000), ['灯火'])).toBe(`${text(0, 1000).slice(0, 220)}…`);
  expect(buildExcerptSnippet(text(300, 1000), ['没有'])).toBe(`${'一'.repeat(220)}…`);
  expect(buildExcerptSnippet(`${'㍿'.repeat(300)}灯火`, ['灯火'])).toContain('灯火');
  expect(buildExcerptSnippet(`灯下${text(300, 1000)}`, ['灯下', '灯火'], '灯火二二')).toContain('灯火二二');
});

test.each([
  [3.9, 3],
  [0, null],
  [-2, null],
  [' 12 ', 12],
  ['p007', 7],
  ['P7', 7],
  ['p0', null],
  ['12a', null],
  [undefined, null],
])('%j names paragraph %j', (value, ordinal) => {
  expect(parseOrdinalInput(value)).toBe(ordinal);
});

test('windows of paragraphs', () => {
  const windows = (...lengths: [chapter: string, length: number][]) =>
    Array.from(
      passageChunks(
        '书',
        '卷',
        lengths.map(([chapterTitle, length], at) => ({ ordinal: at + 1, chapterTitle, text: '字'.repeat(length) })),
      ),
      ({ chapterTitle, startOrdinal, endOrdinal }) => `${chapterTitle} ${startOrdinal}-${endOrdinal}`,
    );
  const a = (length: number): [string, number] => ['甲', length];

  expect(windows(a(100), a(100), a(100), a(100), a(100))).toEqual(['甲 1-5', '甲 5-5']);
  expect(windows(a(100), a(100), a(100), a(100), a(100), ['乙', 10])).toEqual(['甲 1-5', '甲 5-5', '乙 6-6']);
  expect(windows(a(10), a(2000), a(10))).toEqual(['甲 1-2', '甲 3-3']);
  expect(windows(['', 10], a(10))).toEqual([' 1-1', '甲 2-2']);
  expect([...passageChunks('旧书', '上', [{ ordinal: 7, chapterTitle: '', text: 'ＡB 燈火' }])]).toEqual([
    {
      chapterTitle: '',
      startOrdinal: 7,
      endOrdinal: 7,
      text: 'ＡB 燈火',
      searchText: '旧书 上 ab 灯火',
      titleTokens: '旧书',
      bodyTokens: 'ab 灯火',
    },
  ]);
});
