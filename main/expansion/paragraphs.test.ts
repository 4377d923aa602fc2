import { expect, test } from 'vitest';
import { paragraphsAsIn } from './paragraphs';

const TIGHT = '甲\n((写))\n乙';
const APART = '甲\r\n\r\n((写))\r\n\r\n乙\r\n';
const INDENTED = '　　甲\n　　((写))\n　　乙';

test.each([
  ['no blank lines', TIGHT, '一\n\n二\n \n\n三', '一\n二\n三'],
  ['no blank lines, and a passage that has just begun its next paragraph', TIGHT, '一\n\n', '一\n'],
  ['no blank lines but between scenes', '甲\n乙\n丙\n\n((写))', '一\n\n二', '一\n二'],
  ['front matter', '---\na: 1\nb: 2\nc: 3\n---\n甲\n\n((写))', '一\n\n二', '一\n\n二'],
  ['blank lines', APART, '一\n二', '一\n\n二'],
  ['blank lines, and verses in the passage', APART, '一\n\n诗\n诗\n\n二', '一\n\n诗\n诗\n\n二'],
  ['indented paragraphs', INDENTED, '一\n\n二', '一\n　　二'],
  ['indented paragraphs, and scenes in the passage', INDENTED, '一\n\n***\n\n二\n\n三', '一\n\n***\n\n　　二\n　　三'],
  ['paragraphs without indent', TIGHT, '一\n　　二', '一\n二'],
  ['nothing but the prompt', '((写))', '一\n\n二\n三\r\n四', '一\n\n二\n三\r\n四'],
  ['one paragraph', '# 题\n\n甲((写))乙\n', '一\n\n二', '一\n\n二'],
  [
    'no blank lines, and Markdown in the passage',
    TIGHT,
    '一\n\n***\n\n二\n\n三\n\n- 四\n\n> 五\n\n## 六\n\n```\n七\n\n  八\n```\n\n九',
    '一\n\n***\n\n二\n三\n\n- 四\n\n> 五\n\n## 六\n\n```\n七\n\n  八\n```\n\n九',
  ],
])('in a chapter with %s', (_, chapter, passage, expected) => {
  expect(paragraphsAsIn({ text: chapter, from: chapter.indexOf('((写') })(passage)).toBe(expected);
});
