import { expect, test } from 'vitest';
import type { ExportTitleMode } from '#shared/records/settings';
import { parseLeadingH1Chapter } from './chapter-text';

const DOUBLE = { syntax: 'double', prefix: 'AI' } as const;

test.each<[ExportTitleMode, string, string, boolean]>([
  ['smart_dedupe', '# 第三章 夜雨\n雨', '第三章 夜雨', true],
  ['filename_strip_h1', '# 第三章 夜雨\n雨', '第3章 夜雨', true],
  ['body_only', '# 第三章 夜雨\n雨', '第三章 夜雨', true],
  ['smart_dedupe', '雨', '第3章 夜雨', true],
  ['body_only', '雨', '第3章 夜雨', false],
  ['smart_dedupe', '---\ntitle: x\n---\n\n<!-- 草稿 -->\n%%x%%\n   # **夜雨** ## \r\n雨', '夜雨', true],
  ['body_only', '# ---\n雨', '第3章 夜雨', true],
  ['smart_dedupe', '**第03章　夜雨**\n------\n雨', '第3章 夜雨', true],
  ['filename_strip_h1', '## 第三章夜雨\n雨', '第3章 夜雨', true],
  ['smart_dedupe', '# 　第三章\n雨', '第三章', true],
])('%s: %j is called %s', (titleMode, raw, title, emitHeading) => {
  expect(parseLeadingH1Chapter(raw, '第3章__夜雨.md', titleMode, DOUBLE)).toMatchObject({
    title,
    emitHeading,
    paragraphs: ['雨'],
    wordCount: 1,
  });
});

test.each<[string, string[]]>([
  ['## 小节\n#无空格', ['小节', '#无空格']],
  ['# 题\n---\n两条线之间\n~~~~~~\n之后\n~~~第二天~~~\n\n* * *\n', ['两条线之间', '***', '之后', '~~~第二天~~~']],
  ['一\n<span data-qv-color="red">***</span>\n二', ['一', '***', '二']],
  ['（（写雨夜打斗））\n他（想）了（（写））想（AI：写）\n\n\n　　空 格　', ['他（想）了想', '空 格']],
  ['<!-- 没有结尾', ['<!-- 没有结尾']],
])('the prose of %j', (raw, paragraphs) => {
  expect(parseLeadingH1Chapter(raw, 'a.md', 'smart_dedupe', DOUBLE).paragraphs).toEqual(paragraphs);
});

test('single brackets stay, whatever the user writes prompts with', () => {
  expect(parseLeadingH1Chapter('他（想）了想', 'a.md', 'smart_dedupe', { syntax: 'paren' }).paragraphs).toEqual([
    '他（想）了想',
  ]);
});
