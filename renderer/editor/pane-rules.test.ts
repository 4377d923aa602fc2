// @vitest-environment happy-dom
import { Text } from '@codemirror/state';
import { expect, test } from 'vitest';
import { isManuscriptRelPath } from './editor-pane';
import { findSnippet, lineRange } from './jumps';
import { entityDocName } from './quick-actions';
import { formatBreadcrumbPath, formatSavedClock } from './sub-bar';

test.each([
  ['正文/一.md', true, '正文 › 一'],
  ['退潮以后/正文/卷一/一.md', true, '卷一 › 一'],
  ['退潮以后/附录/正文/一.md', false, '正文 › 一'],
  ['说明.md', false, '说明'],
])('%s is a chapter: %s, shown as %s', (relPath, isChapter, shown) => {
  expect(isManuscriptRelPath(relPath)).toBe(isChapter);
  expect(formatBreadcrumbPath(relPath)).toBe(shown);
});

test('a passage is found by its words, or by the first 32 when the rest was changed', () => {
  const start = '一二三四五六七八'.repeat(4);
  expect(findSnippet(`晚上。${start}气。`, `${start}声。`)).toEqual({ from: 3, to: 35 });
  expect(findSnippet('晚上。船都', '船都拖')).toBeNull();
});

test('a line beyond the end is the last one, and there is none before the first', () => {
  const doc = Text.of(['甲', '乙']);
  expect([lineRange(doc, 0), lineRange(doc, undefined)]).toEqual([null, null]);
  expect(lineRange(doc, 9)).toMatchObject({ from: 2, to: 3 });
});

test.each([
  ['阿葵/温伯？', '阿葵温伯？'],
  ['..阿葵\n\n的 "灯"', '阿葵 的 灯'],
  [`${'阿'.repeat(23)}𠮷`, '阿'.repeat(23)],
  [' /?* ', ''],
])('"%s" selected names a document "%s"', (selected, name) => expect(entityDocName(selected)).toBe(name));

test('the time of the last save has two digits each, and is left out when there is none', () => {
  expect(formatSavedClock(new Date(2026, 0, 1, 0, 5).toISOString())).toBe('00:05');
  expect(formatSavedClock(undefined)).toBe('');
});
