import { attempt } from '../attempt';
import { announceBoard, announceCards, BOARD_REL_PATH, CARDS_REL_PATH } from '../book';
import type { MainWindowManager } from '../windows';
import type { BookEntry } from './entry';

/**
 * Shows the book's windows what the assistant has changed of the board and the cards, or taken back. They are told as
 * soon as nobody else waits, because writing has taken its time already. The writer may have changed more by then, so
 * they get what the book holds at that time.
 */
export function announceChange(
  windows: MainWindowManager,
  { adapter, bookId }: Pick<BookEntry, 'adapter' | 'bookId'>,
  relPath: string,
): void {
  if (!adapter || ![BOARD_REL_PATH, CARDS_REL_PATH].includes(relPath)) return;
  const book = { bookId, bookRoot: adapter.bookRoot };
  setImmediate(() => {
    if (relPath === BOARD_REL_PATH) attempt(() => announceBoard(windows, book, adapter.readBoard()));
    // A board that comes back may bring cards with it.
    attempt(() => announceCards(windows, book, adapter.readCards()));
  });
}
