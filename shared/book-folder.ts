/** How a book lies on disk: the names that both sides go by. */

export const MANUSCRIPT_DIR_NAME = '正文';

/** The hidden folder inside each book that holds its board, cards, order and preferences. */
export const BOOK_CONFIG_DIR = '.quilvane';

export const BOARD_CONFIG_FILENAME = 'board.json';
export const BOARD_LEGACY_BACKUP_FILENAME = 'board.legacy-backup.json';
export const ORDER_CONFIG_FILENAME = 'order.json';
export const BOOK_PREFS_FILENAME = 'book.json';
export const FORESHADOWS_CONFIG_FILENAME = 'foreshadows.json';
export const CARDS_CONFIG_FILENAME = 'cards.json';
