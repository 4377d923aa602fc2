/*
 * Pins down how book keys are normalised and how the map of switches per book is read, changed,
 * moved and spread. One test works in a real folder with a symbolic link, since a key depends on
 * where a path really leads, and the last passes the platform itself, so that it gives the same
 * answer on every system.
 */
import { mkdirSync, renameSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { GLOBAL_BOOK_KEY } from '#shared/records/assistant';
import { temporaryFolder } from '../../tests/temporary-folder';
import {
  applyBookScopeOverride,
  canonicalKbBookKey,
  collectCanonicalBookKeys,
  enablementOf,
  moveBookScopeEntry,
  removeBookScopeEntry,
  resolveBookScopeOverride,
  spreadDefaultOverBooks,
} from './book-scopes';

test.each([undefined, null, '', '  ', ` ${GLOBAL_BOOK_KEY} `, 7])('%j means no book', (bookKey) => {
  const scopes = { '/甲': true };
  expect(canonicalKbBookKey(bookKey)).toBe(GLOBAL_BOOK_KEY);
  expect(enablementOf({ bookScopes: scopes, enabledByDefault: false }, bookKey)).toEqual({
    effectiveEnabled: false,
    currentBookOverride: null,
  });
  expect(applyBookScopeOverride(scopes, bookKey, false)).toEqual(scopes);
  expect(removeBookScopeEntry(scopes, bookKey).removed).toBe(false);
});

test('a book is the same by whatever path it is reached', () => {
  const folder = temporaryFolder();
  const book = join(folder, '甲');
  mkdirSync(book);
  symlinkSync(book, join(folder, '链'));
  const scopes = applyBookScopeOverride({}, join(folder, '链'), false);
  expect(scopes).toEqual({ [book]: false });
  expect(enablementOf({ bookScopes: scopes, enabledByDefault: true }, `${book}/.`).effectiveEnabled).toBe(false);
  // Undefined leaves the choice as it is, while null takes it away.
  expect(applyBookScopeOverride(scopes, book, undefined)).toEqual(scopes);
  expect(applyBookScopeOverride(scopes, book, null)).toEqual({});
  expect(collectCanonicalBookKeys([book, `${folder}/链/`, ''])).toEqual([book]);
  // The book already has `false`, which the spread respects; `/乙` has no entry and gets `true`.
  expect(spreadDefaultOverBooks(scopes, [book, '/乙'])).toEqual({ [book]: false, '/乙': true });

  const renamed = join(folder, '乙');
  renameSync(book, renamed);
  // The old folder is gone by now, yet its entry must still be found. The `true` left at the new
  // path gives way to the `false` that comes with the book.
  expect(moveBookScopeEntry({ ...scopes, [renamed]: true }, book, renamed)).toEqual({
    nextScopes: { [renamed]: false },
    changed: true,
  });
  expect(moveBookScopeEntry({}, book, renamed).changed).toBe(false);
});

test('on Windows letter case does not matter', () => {
  const scopes = { '/Books/One': true };
  expect(resolveBookScopeOverride({ bookScopes: scopes }, '/books/ONE', 'win32')).toBe(true);
  expect(resolveBookScopeOverride({ bookScopes: scopes }, '/books/ONE', 'linux')).toBeNull();
  // The older spelling is replaced and does not stay beside the new key.
  expect(applyBookScopeOverride(scopes, '/BOOKS/one', false, 'win32')).toEqual({ '/books/one': false });
});
