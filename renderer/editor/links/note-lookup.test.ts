import { expect, test } from 'vitest';
import { summaryOf } from '#shared/book-index';
import type { BookNote } from '#shared/records/book';
import { resolveWikiLinkTargetNote, scoreNoteMatch } from './note-lookup';

const note = (bookRelPath: string, more: Partial<BookNote> = {}): BookNote => {
  const name = bookRelPath.replace(/^.*\//, '').replace(/\.md$/, '');
  const relPath = `青峦记/${bookRelPath}`;
  return {
    relPath,
    bookRelPath,
    name,
    title: name,
    kind: 'other',
    aliases: [],
    summary: '',
    outgoingLinks: [],
    ...more,
  };
};
const zhang = note('人物/张三.md', { aliases: ['zhang san'] });
const notes = [note('张三.md', { title: '另一个张三' }), zhang, note('设定/渡口.md'), note('设定/3#楼.md')];

test.each([
  ['人物/张三#外貌/渡口', '人物/张三.md'],
  ['\\青峦记\\人物\\张三.MD', '人物/张三.md'],
  ['张三.md', '张三.md'],
  ['旧稿/渡口', '设定/渡口.md'],
  ['Zhang San', '人物/张三.md'],
  ['设定/3#楼', '设定/3#楼.md'],
  ['3#楼', '设定/3#楼.md'],
  ['#外貌', undefined],
  ['李四', undefined],
])('the link %s leads to %s', (target, expected) => {
  expect(resolveWikiLinkTargetNote(target, notes)?.bookRelPath).toBe(expected);
});

test.each([
  ['', 10],
  ['张三', 200],
  ['ZHANG SAN', 200],
  ['三', 119],
  ['zsn', 6],
  ['李', -1],
])('%j finds 张三 with %d', (query, score) => {
  expect(scoreNoteMatch(zhang, query)).toBe(score);
});

test('a summary has no marks', () => {
  const summary = '# 张三 守塔人。 ## 外貌 - **身形**：瘦。 C# 调';
  expect(summaryOf({ ...zhang, summary })).toBe('守塔人。 外貌 - 身形：瘦。 C# 调');
});
