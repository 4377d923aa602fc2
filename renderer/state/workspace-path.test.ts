import { expect, test } from 'vitest';
import { sameWorkspacePath, toBookRelPath, toWorkspaceRelPath } from './workspace-path';

test.each([
  ['D:\\书\\甲\\', 'd:/书/甲', 'win32', true],
  ['D:\\书\\甲\\', 'd:/书/甲', 'linux', false],
  ['/书/甲//', '/书/甲', 'linux', true],
  ['', '', 'linux', false],
  [null, undefined, 'linux', false],
])('%j and %j on %s', (a, b, platform, same) => expect(sameWorkspacePath(a, b, platform)).toBe(same));

test.each([
  ['甲', 'vault', '\\正文\\1.md', '甲/正文/1.md', '正文/1.md'],
  ['甲', 'vault', '甲/正文/1.md', '甲/正文/1.md', '正文/1.md'],
  ['.', 'vault', '/正文/1.md', '正文/1.md', '正文/1.md'],
  ['甲', 'single-book', '正文/1.md', '正文/1.md', '正文/1.md'],
  ['甲', 'vault', '', '', ''],
] as const)('in book %j of a %s, %j is %j', (id, mode, path, inWorkspace, inBook) => {
  expect(toWorkspaceRelPath({ id }, mode, path)).toBe(inWorkspace);
  expect(toBookRelPath({ id }, mode, inWorkspace)).toBe(inBook);
});
