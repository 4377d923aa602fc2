import { expect, test } from 'vitest';
import { splitMarkdown } from './markdown-blocks';

test.each([
  ['paragraphs and headings', '一\n二\n\n# 三\n四\n\n\n五\n', 3],
  ['a list with blank lines, and what follows it', '- 一\n\n- 二\n\n  三\n\n四', 2],
  ['a paragraph that runs into a list', '一：\n- 二\n\n- 三', 1],
  ['code with blank lines, closed and still open', '```js\na\n\nb\n```\n\n一\n\n~~~\n```\n\nc', 3],
  ['code words that look like a fence', '```a``` 一\n\n```\nb\n\nc\n```', 2],
  ['a table', '| a |\n| - |\n| b |\n\n一', 2],
  ['a link whose target stands elsewhere', '见[一][1]。\n\n二\n\n[1]: https://a.test', 1],
  ['nothing', '', 1],
])('%s', (_, text, count) => {
  const blocks = splitMarkdown(text);
  expect(blocks).toHaveLength(count);
  expect(blocks.join('')).toBe(text);
});
