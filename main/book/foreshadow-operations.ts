import type { ForeshadowStore } from '#shared/records/foreshadow';
import type { MainWindowManager } from '../app';
import type { IpcRegistry } from '../ipc';
import { resolveAuthorizedScopedBook, type ScopedBook } from '../workspace';
import {
  deleteBookForeshadow,
  readBookForeshadows,
  toggleBookForeshadowStatus,
  upsertBookForeshadow,
} from './foreshadows';

/** Answers the windows' foreshadowing ledgers; what changes in one is told to every window of its book. */
export function registerForeshadowIpcHandlers(ipc: IpcRegistry, windows: MainWindowManager): void {
  const announce = <Change extends { store: ForeshadowStore }>({ bookId, bookRoot }: ScopedBook, change: Change) => {
    windows.broadcastToBookWindows(bookRoot, 'foreshadow:changed', { bookId, bookRoot, store: change.store });
    return change;
  };

  ipc.register({
    'foreshadow:list': (request, { pageId }) =>
      readBookForeshadows(resolveAuthorizedScopedBook(windows, pageId, request).bookRoot),
    'foreshadow:upsert': (request, { pageId }) => {
      const book = resolveAuthorizedScopedBook(windows, pageId, request);
      return announce(book, upsertBookForeshadow(book.bookRoot, request.input));
    },
    'foreshadow:toggleStatus': (request, { pageId }) => {
      const book = resolveAuthorizedScopedBook(windows, pageId, request);
      const { id, status, resolvedRelPath } = request;
      return announce(book, toggleBookForeshadowStatus(book.bookRoot, id, status, resolvedRelPath));
    },
    'foreshadow:delete': (request, { pageId }) => {
      const book = resolveAuthorizedScopedBook(windows, pageId, request);
      const change = deleteBookForeshadow(book.bookRoot, request.id);
      return change.deleted ? announce(book, change) : change;
    },
  });
}
