import { describe, expect, test } from 'vitest';
import { createDefaultBookPrefs, validateBookPrefs } from './prefs';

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
