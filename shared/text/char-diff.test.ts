import { expect, test } from 'vitest';
import { charDiff } from './char-diff';

const marked = (before: string, after: string) => {
  const { a, b } = charDiff(before, after);
  return [a, b].map((side) => side.map(({ text, changed }) => (changed ? `[${text}]` : text)).join(''));
};

test.each([
  ['相同的一行', '相同的一行', '相同的一行', '相同的一行'],
  ['', '新的', '', '[新的]'],
  ['完全不同', '另写一句', '[完全不同]', '[另写一句]'],
  [
    '过了好一会儿，他才从怀里摸出一把铜钥匙',
    '过了很久，他才从怀里摸出一把钥匙',
    '过了[好一会儿]，他才从怀里摸出一把[铜]钥匙',
    '过了[很久]，他才从怀里摸出一把钥匙',
  ],
  ['钥匙柄上缠着褪了色的红线，很紧', '红线很紧', '[钥匙柄上缠着褪了色的红线，]很紧', '[红线]很紧'],
  ['笑脸😀在这里', '笑脸😁在这里', '笑脸[😀]在这里', '笑脸[😁]在这里'],
])('%s → %s', (before, after, a, b) => expect(marked(before, after)).toEqual([a, b]));

test('two paragraphs of ten thousand characters with nothing in common but their ends are compared at once', () => {
  const written = (from: number) =>
    Array.from({ length: 10_000 }, (_, i) => String.fromCodePoint(from + ((i * 7) % 5000)));
  const before = `开头${written(0x4e00).join('')}结尾`;
  const after = `开头${written(0x6400).join('')}结尾`;
  const { a, b } = charDiff(before, after);
  expect([a, b].map((side) => side.map(({ changed }) => changed))).toEqual([
    [false, true, false],
    [false, true, false],
  ]);
  expect(a.map(({ text }) => text).join('')).toBe(before);
  expect(b.map(({ text }) => text).join('')).toBe(after);
});
