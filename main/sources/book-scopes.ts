import { GLOBAL_BOOK_KEY } from '#shared/records/assistant';
import type { BookScopes, ScopeChange } from '#shared/records/knowledge';
import { cutText } from '#shared/text/cut';
import { booleanOnly, isPlainObject, trimmedText } from '#shared/values';
import { foldCase, normalizePathKey } from '../files';

/** A mounted folder or a connector: whatever the writer can switch on or off for each book. */
export interface Source {
  name: string;
  enabledByDefault: boolean;
  /** By the real paths of books. */
  bookScopes: BookScopes;
}

/** The root of a book. Null, blank and "__global__" mean no book: then only what is enabled by default counts. */
export type BookKey = string | null | undefined;

const MAX_NAME_CHARS = 80;

/** The name that somebody has given; undefined when it is none. */
export function nameOf(given: unknown): string | undefined {
  const name = trimmedText(given);
  return name && cutText(name, MAX_NAME_CHARS);
}

/** Both fields that tell whether a source is used in the book. */
export function enablementOf({ bookScopes, enabledByDefault }: Omit<Source, 'name'>, bookKey: BookKey) {
  const currentBookOverride = choiceFor(bookScopes, bookKey);
  return { effectiveEnabled: currentBookOverride ?? enabledByDefault, currentBookOverride };
}

/** The scopes with a choice for the book. Null removes it; without a choice or a book nothing changes. */
export function withChoice(scopes: BookScopes, bookKey: BookKey, enabled: boolean | null | undefined): BookScopes {
  const key = keyOf(bookKey);
  if (key === GLOBAL_BOOK_KEY || enabled === undefined) return scopes;
  const { [key]: _, ...others } = scopes;
  return enabled === null ? others : { ...others, [key]: enabled };
}

/** What becomes of a source when a page asks for this change. Anything may be in its fields. */
export const withChange = (source: Source, { bookKey, bookEnabled, enabledByDefault, name }: ScopeChange): Source => ({
  name: nameOf(name) ?? source.name,
  enabledByDefault: booleanOnly(enabledByDefault) ?? source.enabledByDefault,
  bookScopes: withChoice(source.bookScopes, bookKey, bookEnabled === null ? null : booleanOnly(bookEnabled)),
});

/**
 * Gives a renamed book what was chosen for it under its old folder, and nothing that another left at the new one.
 * Without a new folder the choice is dropped. Null when the source stays as it is.
 */
export function withBookMoved({ bookScopes }: Source, from: string, to?: string): Partial<Source> | null {
  const chosen = choiceFor(bookScopes, from);
  if (chosen === null) return null;
  return { bookScopes: withChoice(withChoice(bookScopes, from, null), to, chosen) };
}

/**
 * Enables for each of the books what used to be enabled for all, unless something was chosen there. Null when the
 * source stays as it is.
 */
export function spreadOverBooks({ enabledByDefault, bookScopes }: Source, books: string[]): Partial<Source> | null {
  if (!enabledByDefault) return null;
  const spread = (scopes: BookScopes, book: string) => withChoice(scopes, book, choiceFor(scopes, book) ?? true);
  return { enabledByDefault: false, bookScopes: books.reduce(spread, bookScopes) };
}

/** Reads stored scopes. On Windows older ones may be written with other letter case. */
export function cleanBookScopes(stored: unknown): BookScopes {
  const scopes: BookScopes = {};
  for (const [book, enabled] of Object.entries(isPlainObject(stored) ? stored : {})) {
    if (book.trim() && typeof enabled === 'boolean') scopes[foldCase(book)] = enabled;
  }
  return scopes;
}

const choiceFor = (scopes: BookScopes, bookKey: BookKey): boolean | null => scopes[keyOf(bookKey)] ?? null;

function keyOf(bookKey: BookKey): string {
  const key = trimmedText(bookKey) ?? GLOBAL_BOOK_KEY;
  return key === GLOBAL_BOOK_KEY ? key : normalizePathKey(key);
}
