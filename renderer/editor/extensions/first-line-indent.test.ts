import { expect, test } from 'vitest';
import { shouldIndentMarkdownLine } from './first-line-indent';

test('paragraphs are indented, and nothing else', () => {
  const paragraphs = ['', '“灯油没有了。”', '——海在远处', '-item', '#tag', '1.5 kg', '**粗**', '  续行'];
  const others = [
    ...['- item', '+ item', '1. item', '12) item', '> quote', '| a | b |', '%% note %%', '<!-- c -->'],
    ...['***', '- - -', '_ _ _', '---', '```js', ' ~~~', '## 题', '#'],
  ];
  expect(paragraphs.filter((line) => !shouldIndentMarkdownLine(line))).toEqual([]);
  expect(others.filter((line) => shouldIndentMarkdownLine(line))).toEqual([]);
});
