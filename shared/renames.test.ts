import { expect, test } from 'vitest';
import { applyRenamedPairsToPath } from './renames';

const pairs = [
  { from: '甲/1.md', to: '甲/2.md' },
  { from: '甲/2.md', to: '甲/1.md' },
  { from: '乙', to: '丙' },
];

test.each([
  ['甲/1.md', '甲/2.md'],
  ['甲/2.md', '甲/1.md'],
  ['乙', '丙'],
  ['乙/正文/1.md', '丙/正文/1.md'],
  ['乙方/1.md', '乙方/1.md'],
])('%s is then %s', (before, after) => {
  expect(applyRenamedPairsToPath(before, pairs)).toBe(after);
});
