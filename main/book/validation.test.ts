import { describe, expect, test } from 'vitest';
import { createDefaultBookPrefs, validateBookPrefs } from './prefs';
import { validateLinkedRelPath, validateOptionalRelDir } from './validation';

describe('book.json', () => {
  const prefs = { ...createDefaultBookPrefs(), dailyWordGoal: 0 };
  test('keeps what it knows and drops the rest', () => {
    expect(validateBookPrefs({ ...prefs, theme: 'harebloom', coverPresetId: ' poster-03 ', stray: 1 })).toEqual({
      ...prefs,
      theme: 'harebloom',
      coverPresetId: 'poster-03',
    });
  });
  test.each([
    [[], 'INVALID_BOOK_PREFS_SCHEMA', 'book.json root must be an object'],
    [{ ...prefs, version: 2 }, 'INVALID_BOOK_PREFS_SCHEMA', 'book.json version must be 1'],
    [{ ...prefs, dailyWordGoal: '4000' }, 'INVALID_BOARD_SCHEMA', 'dailyWordGoal must be a finite number'],
    [{ ...prefs, dailyWordGoal: -1 }, 'INVALID_BOOK_PREFS_SCHEMA', 'dailyWordGoal must be >= 0'],
    [{ ...prefs, typewriterMode: undefined }, 'INVALID_BOOK_PREFS_SCHEMA', 'BookPreferences flags must be booleans'],
    [{ ...prefs, theme: 'Dark' }, 'INVALID_BOOK_PREFS_SCHEMA', /^theme must be harebloom, bamboo/],
    [{ ...prefs, coverPresetId: 'a'.repeat(49) }, 'INVALID_BOOK_PREFS_SCHEMA', /^coverPresetId must be/],
    [{ ...prefs, coverPresetId: '-a' }, 'INVALID_BOOK_PREFS_SCHEMA', /^coverPresetId must be/],
    [{ ...prefs, coverPresetId: '' }, 'INVALID_BOOK_PREFS_SCHEMA', /^coverPresetId must be/],
  ])('%j fails', (input, code, message) => {
    expect(() => validateBookPrefs(input)).toThrow(
      expect.objectContaining({ name: 'BookConfigValidationError', code, message: expect.stringMatching(message) }),
    );
  });
});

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
