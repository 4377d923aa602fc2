import { expect, test } from 'vitest';
import { validateLinkedRelPath, validateOptionalRelDir } from './book-validation';

test.each([
  ['正文\\第一卷//第1章.MD', '正文/第一卷/第1章.MD'],
  ['  ', 'link is invalid'],
  ['\\\\server\\a.md', 'link must be a relative path'],
  ['c:a.md', 'link must be a relative path'],
  ['正文/../a.md', 'link contains forbidden path traversal'],
  ['正文/.hidden/a.md', 'link cannot reference hidden directories'],
  ['正文/a.txt', 'link must reference a .md file'],
])('a link to %j: %s', (value, outcome) => {
  if (outcome.startsWith('link')) {
    const error = { code: 'INVALID_LINKED_PATH', message: outcome };
    expect(() => validateLinkedRelPath(value, 'link')).toThrow(expect.objectContaining(error));
  } else expect(validateLinkedRelPath(value)).toBe(outcome);
});

test('a link to a folder', () => {
  expect(validateOptionalRelDir(undefined, 'dir')).toBeUndefined();
  expect(validateOptionalRelDir('大纲/卷纲一', 'dir')).toBe('大纲/卷纲一');
  for (const path of ['./大纲', '..', '.git']) {
    expect(() => validateOptionalRelDir(path, 'dir')).toThrow('dir contains forbidden directory segment');
  }
});
