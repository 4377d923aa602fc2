import { attempt } from '../attempt';
import { announceBoard, announceCards, BOARD_REL_PATH, CARDS_REL_PATH } from '../book';
import type { WriteSnapshot } from '../files';
import type { MainWindowManager } from '../windows';
import type { BookEntry } from './entry';

/** Shows the book's windows what the assistant has changed of the board and the cards. */

type OfBook = Pick<BookEntry, 'adapter' | 'bookId'>;

/**
 * The text that was written is whole and valid, so a large box of cards need not be read again. The windows are told
 * as soon as nobody else waits, because writing has taken its time already.
 */
export function announceWrite(
  windows: MainWindowManager,
  { adapter, bookId }: OfBook,
  { relPath, afterContent }: Pick<WriteSnapshot, 'relPath' | 'afterContent'>,
): void {
  const announce = { [BOARD_REL_PATH]: announceBoard, [CARDS_REL_PATH]: announceCards }[relPath];
  if (!adapter || !announce) return;
  const book = { bookId, bookRoot: adapter.bookRoot };
  setImmediate(() => attempt(() => announce(windows, book, JSON.parse(afterContent))));
}

/** Undoing a change of the board may bring back cards that stand on it. */
export function announceUndo(windows: MainWindowManager, { adapter, bookId }: OfBook, relPath: string): void {
  if (!adapter || ![BOARD_REL_PATH, CARDS_REL_PATH].includes(relPath)) return;
  const book = { bookId, bookRoot: adapter.bookRoot };
  if (relPath === BOARD_REL_PATH) attempt(() => announceBoard(windows, book, adapter.readBoard()));
  attempt(() => announceCards(windows, book, adapter.readCards()));
}
