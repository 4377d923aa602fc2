import { expect, test } from 'vitest';
import { normalizeWorkspaceRelPath } from './rel-paths';

test.each([
  ['书\\正文//第一章.md', '书/正文/第一章.md'],
  ['/书/a.md', 'INVALID_PATH'],
  ['\\书\\a.md', 'INVALID_PATH'],
  ['C:a.md', 'INVALID_PATH'],
  ['书/./a.md', 'PATH_TRAVERSAL'],
  ['书/../a.md', 'PATH_TRAVERSAL'],
  ['书/.quilvane/board.json', 'FORBIDDEN_PATH'],
  ['node_modules/a.md', 'FORBIDDEN_PATH'],
  ['.a.md', 'FORBIDDEN_PATH'],
  ['', 'INVALID_PATH'],
])('the path %s from a page is %s', (relPath, expected) => {
  if (/^[A-Z_]+$/.test(expected)) {
    expect(() => normalizeWorkspaceRelPath(relPath)).toThrow(expect.objectContaining({ code: expected }));
  } else expect(normalizeWorkspaceRelPath(relPath)).toBe(expected);
});
