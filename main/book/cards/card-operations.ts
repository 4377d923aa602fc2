import type { MainWindowManager } from '../../app';
import { followUp } from '../../follow-up';
import type { IpcRegistry } from '../../ipc';
import { resolveAuthorizedScopedBook } from '../../workspace';
import { announceCards, whenBroughtOver } from '../announcements';
import { readVaultBoard } from '../board/board';
import { exportBookCardToMarkdown } from './card-export';
import { deleteBookCard, readBookCards, upsertBookCard } from './cards';

/** Answers the windows' card boxes; what changes in one is told to every window of its book. */
export function registerCardIpcHandlers(ipc: IpcRegistry, windows: MainWindowManager): void {
  ipc.register({
    'cards:list': (request, { pageId }) => {
      const book = resolveAuthorizedScopedBook(windows, pageId, request);
      // The texts of an old board or canvas become cards when it is read, which may not have happened yet.
      followUp('reading the board for its cards', () => readVaultBoard(book.bookRoot, whenBroughtOver(windows, book)));
      return readBookCards(book.bookRoot);
    },
    'cards:upsert': (request, { pageId }) => {
      const book = resolveAuthorizedScopedBook(windows, pageId, request);
      const { collection, card } = upsertBookCard(book.bookRoot, request.input);
      announceCards(windows, book, collection);
      return { collection, card };
    },
    'cards:delete': (request, { pageId }) => {
      const book = resolveAuthorizedScopedBook(windows, pageId, request);
      const { collection, deleted } = deleteBookCard(book.bookRoot, request.id);
      if (deleted) announceCards(windows, book, collection);
      return { collection, deleted };
    },
    'cards:exportToMd': (request, { pageId }) => {
      const book = resolveAuthorizedScopedBook(windows, pageId, request);
      const exported = exportBookCardToMarkdown(book.bookRoot, request);
      if (exported.collection) announceCards(windows, book, exported.collection);
      return exported;
    },
  });
}
