import { GLOBAL_BOOK_KEY } from '#shared/records/assistant';
import type { BookScopes } from '#shared/records/knowledge';
import { normalizePathKey } from '../files';

/** The root of a book. Null, blank and "__global__" mean no book: then only what is enabled by default counts. */
export type BookKey = string | null | undefined;

/**
 * Folders and connectors are switched on or off for each book. A book is known by the real path of its folder, and
 * no book by `GLOBAL_BOOK_KEY`, which never has an entry.
 */
export function canonicalKbBookKey(bookKey: unknown, platform = process.platform): string {
  const key = typeof bookKey === 'string' ? bookKey.trim() : '';
  return key === '' || key === GLOBAL_BOOK_KEY ? GLOBAL_BOOK_KEY : normalizePathKey(key, platform);
}

/** What was chosen for the book; null when its default applies. */
export function resolveBookScopeOverride(
  record: { bookScopes: BookScopes },
  bookKey: unknown,
  platform = process.platform,
): boolean | null {
  const key = canonicalKbBookKey(bookKey, platform);
  if (key === GLOBAL_BOOK_KEY) return null;
  const written = Object.hasOwn(record.bookScopes, key) ? key : spellings(record.bookScopes, key, platform)[0];
  return written === undefined ? null : record.bookScopes[written]!;
}

/** Both fields that tell whether a mount or connector is used in the book. */
export function enablementOf(record: { bookScopes: BookScopes; enabledByDefault: boolean }, bookKey: unknown) {
  const currentBookOverride = resolveBookScopeOverride(record, bookKey);
  return { effectiveEnabled: currentBookOverride ?? record.enabledByDefault, currentBookOverride };
}

/** A new map with the choice for the book. Null removes it; without a choice or a book nothing changes. */
export function applyBookScopeOverride(
  currentScopes: BookScopes,
  bookKey: unknown,
  bookEnabled: boolean | null | undefined,
  platform = process.platform,
): BookScopes {
  const key = canonicalKbBookKey(bookKey, platform);
  if (bookEnabled === undefined || key === GLOBAL_BOOK_KEY) return { ...currentScopes };
  const { nextScopes } = removeBookScopeEntry(currentScopes, key, platform);
  if (bookEnabled !== null) nextScopes[key] = bookEnabled;
  return nextScopes;
}

export function removeBookScopeEntry(
  currentScopes: BookScopes,
  bookRoot: unknown,
  platform = process.platform,
): { nextScopes: BookScopes; removed: boolean } {
  const nextScopes = { ...currentScopes };
  const written = spellings(nextScopes, canonicalKbBookKey(bookRoot, platform), platform);
  for (const key of written) delete nextScopes[key];
  return { nextScopes, removed: written.length > 0 };
}

/** Gives a renamed book what was chosen for it under its old folder, and nothing that another left at the new one. */
export function moveBookScopeEntry(currentScopes: BookScopes, oldBookRoot: string, newBookRoot: string) {
  const override = resolveBookScopeOverride({ bookScopes: currentScopes }, oldBookRoot);
  const left = removeBookScopeEntry(currentScopes, oldBookRoot);
  const cleared = removeBookScopeEntry(left.nextScopes, newBookRoot);
  return {
    nextScopes: applyBookScopeOverride(cleared.nextScopes, newBookRoot, override),
    changed: left.removed || cleared.removed,
  };
}

export function collectCanonicalBookKeys(bookRoots: readonly unknown[]): string[] {
  const keys = new Set(bookRoots.map((bookRoot) => canonicalKbBookKey(bookRoot)));
  keys.delete(GLOBAL_BOOK_KEY);
  return [...keys];
}

/** Enables for each of the books what used to be enabled for all, unless something was chosen there. */
export function spreadDefaultOverBooks(currentScopes: BookScopes, bookKeys: readonly string[]): BookScopes {
  const chosen = (key: string) => resolveBookScopeOverride({ bookScopes: currentScopes }, key) !== null;
  return { ...currentScopes, ...Object.fromEntries(bookKeys.filter((key) => !chosen(key)).map((key) => [key, true])) };
}

/** The entries of a book. On Windows older ones may be written with other letter case. */
const spellings = (scopes: BookScopes, key: string, platform: NodeJS.Platform) =>
  Object.keys(scopes).filter((entry) => entry === key || (platform === 'win32' && entry.toLowerCase() === key));
