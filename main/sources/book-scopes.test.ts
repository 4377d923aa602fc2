/*
 * Checks how choices for single books are looked up, set, moved and cleaned in plain scope
 * objects. Most cases turn on the key: blank and global ones stand for no book, and different
 * paths to one folder must meet in one entry.
 */
import { mkdirSync, renameSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { GLOBAL_BOOK_KEY } from '#shared/records/assistant';
import type { BookScopes } from '#shared/records/knowledge';
import { temporaryFolder } from '../../tests/temporary-folder';
import { type BookKey, cleanBookScopes, enablementOf, spreadOverBooks, withBookMoved, withChoice } from './book-scopes';

const source = (bookScopes: BookScopes, enabledByDefault = true) => ({ name: '库', bookScopes, enabledByDefault });

// Takes back the platform faked in the last test, so that it cannot leak into another.
afterEach(() => vi.restoreAllMocks());

test.each([undefined, null, '', '  ', ` ${GLOBAL_BOOK_KEY} `, 7 as never])('%j means no book', (bookKey: BookKey) => {
  const scopes = { '/甲': true };
  expect(enablementOf(source(scopes, false), bookKey)).toEqual({ effectiveEnabled: false, currentBookOverride: null });
  expect(withChoice(scopes, bookKey, false)).toEqual(scopes);
  expect(withChoice(scopes, bookKey, null)).toEqual(scopes);
});

test('a book is the same by whatever path it is reached', () => {
  const folder = temporaryFolder();
  const book = join(folder, '甲');
  mkdirSync(book);
  symlinkSync(book, join(folder, '链'));
  const scopes = withChoice({}, join(folder, '链'), false);
  expect(scopes).toEqual({ [book]: false });
  expect(enablementOf(source(scopes), `${book}/.`).effectiveEnabled).toBe(false);
  expect(withChoice(scopes, book, undefined)).toEqual(scopes);
  expect(withChoice(scopes, book, null)).toEqual({});
  const everywhere = { enabledByDefault: false, bookScopes: { [book]: false, '/乙': true } };
  // The link leads to the first book, whose false is found and kept; the empty path is no book and
  // adds nothing.
  expect(spreadOverBooks(source(scopes), [book, '/乙', `${folder}/链/`, ''])).toEqual(everywhere);

  const renamed = join(folder, '乙');
  renameSync(book, renamed);
  const moved = withBookMoved(source({ ...scopes, [renamed]: true }), book, renamed);
  // The true already stored at the new path loses to the false that moves with the book.
  expect(moved).toEqual({ bookScopes: { [renamed]: false } });
  expect(withBookMoved(source({ [renamed]: true }), book, renamed)).toBeNull();
});

test('on Windows letter case does not matter', () => {
  const stored = { '/Books/One': true, ' ': true, '/two': 1 };
  // The blank key and the 1, which is no boolean, are dropped.
  expect(cleanBookScopes(stored)).toEqual({ '/Books/One': true });
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  const scopes = cleanBookScopes(stored);
  expect(enablementOf(source(scopes, false), '/books/ONE').effectiveEnabled).toBe(true);
  // The new choice replaces the folded entry instead of adding a second one.
  expect(withChoice(scopes, '/BOOKS/one', false)).toEqual({ '/books/one': false });
});
