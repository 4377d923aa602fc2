import { BookConfigValidationError } from '#shared/book-validation';
import { gatherBookIndex } from '#shared/gather-book-index';
import { succeeded } from '#shared/ipc';
import type { BookPreferences } from '#shared/records/book';
import { isPlainObject, withoutUndefined } from '#shared/values';
import type { IpcRegistry } from '../ipc';
import { resolveAuthorizedScopedBook, type ScopedBook } from '../workspace';
import { type ExpansionServices, registerExpansionIpcHandlers } from './expansion-operations';
import { readBookPrefs, writeBookPrefs } from './prefs';
import { savedPromptSyntax } from './prompt-syntax';
import type { BookScans } from './scans';
import type { WritingStats } from './writing-stats';

interface EditorServices extends ExpansionServices {
  scans: BookScans;
  writingStats: WritingStats;
}

/** Answers what an editor asks of its book as a whole, keeps the book's preferences and fills gaps of chapters. */
export function registerEditorIpcHandlers(ipc: IpcRegistry, services: EditorServices): void {
  registerExpansionIpcHandlers(ipc, services);
  const { windows, settings, scans, writingStats } = services;
  const readIndexChanges = (book: ScopedBook, since: Parameters<BookScans['readIndexChanges']>[2]) =>
    scans.readIndexChanges(book, savedPromptSyntax(settings), since);
  /** For a caller who does not put the index together. */
  const readWholeIndex = gatherBookIndex(async ({ since = null, ...book }) =>
    succeeded(await readIndexChanges(book as ScopedBook, since)),
  );

  ipc.register({
    'book:getIndex': async (request, { pageId }) => {
      const book = resolveAuthorizedScopedBook(windows, pageId, request);
      if (request?.since !== undefined) return readIndexChanges(book, request.since);
      const whole = await readWholeIndex(book);
      if (!whole.ok) throw new Error(whole.error);
      return whole.data;
    },
    'book:getWritingStats': (request, { pageId }) =>
      writingStats.read(resolveAuthorizedScopedBook(windows, pageId, request)),
    'book:getPrefs': (request, { pageId }) =>
      readBookPrefs(resolveAuthorizedScopedBook(windows, pageId, request).bookRoot),
    'book:savePrefs': (request, { pageId }) => {
      const { bookRoot } = resolveAuthorizedScopedBook(windows, pageId, request);
      writeBookPrefs(bookRoot, mergePrefs(readBookPrefs(bookRoot), request.prefs));
      return readBookPrefs(bookRoot);
    },
  });
}

/** Theme and cover stay as they are unless they are given. */
function mergePrefs(stored: BookPreferences, prefs: unknown): unknown {
  if (!isPlainObject(prefs)) {
    throw new BookConfigValidationError('INVALID_BOOK_PREFS_SCHEMA', 'prefs payload must be an object');
  }
  const { dailyWordGoal, firstLineIndent, entityHighlightEnabled, typewriterMode } = prefs;
  const { theme = stored.theme, coverPresetId = stored.coverPresetId } = prefs;
  const flags = { firstLineIndent, entityHighlightEnabled, typewriterMode };
  return withoutUndefined({ version: 1, dailyWordGoal, ...flags, theme, coverPresetId });
}
