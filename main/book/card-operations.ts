import type { CardCollection } from '#shared/records/cards';
import type { MainWindowManager } from '../app';
import { followUp } from '../follow-up';
import type { IpcRegistry } from '../ipc';
import { resolveAuthorizedScopedBook, type ScopedBook } from '../workspace';
import { readVaultBoard } from './board';
import { exportBookCardToMarkdown } from './card-export';
import { deleteBookCard, readBookCards, upsertBookCard } from './cards';

/** Answers the windows' card boxes; what changes in one is told to every window of its book. */
export function registerCardIpcHandlers(ipc: IpcRegistry, windows: MainWindowManager): void {
  const announce = ({ bookId, bookRoot }: ScopedBook, collection: CardCollection) =>
    windows.broadcastToBookWindows(bookRoot, 'cards:changed', { bookId, bookRoot, collection });

  ipc.register({
    'cards:list': (request, { pageId }) => {
      const { bookRoot } = resolveAuthorizedScopedBook(windows, pageId, request);
      // The texts of an old board or canvas become cards when it is read, which may not have happened yet.
      followUp('reading the board for its cards', () => readVaultBoard(bookRoot));
      return readBookCards(bookRoot);
    },
    'cards:upsert': (request, { pageId }) => {
      const book = resolveAuthorizedScopedBook(windows, pageId, request);
      const { collection, card } = upsertBookCard(book.bookRoot, request.input);
      announce(book, collection);
      return { collection, card };
    },
    'cards:delete': (request, { pageId }) => {
      const book = resolveAuthorizedScopedBook(windows, pageId, request);
      const { collection, deleted } = deleteBookCard(book.bookRoot, request.id);
      if (deleted) announce(book, collection);
      return { collection, deleted };
    },
    'cards:exportToMd': (request, { pageId }) => {
      const book = resolveAuthorizedScopedBook(windows, pageId, request);
      const exported = exportBookCardToMarkdown(book.bookRoot, request);
      if (exported.collection) announce(book, exported.collection);
      return exported;
    },
  });
}
