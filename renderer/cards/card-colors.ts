import type { BookCardColor } from '#shared/records/cards';

/** What the board and the dialogs of a card call its colours; the card box has names of its own. */
export const CARD_PALETTE_NAMES: Record<BookCardColor, string> = {
  yellow: '暖黄',
  blue: '天蓝',
  green: '竹青',
  pink: '浅粉',
  purple: '暮紫',
  gray: '素灰',
};

/** The same colours in the card box. */
export const COLOR_LABELS: Record<BookCardColor, string> = {
  yellow: '暖黄',
  blue: '浅蓝',
  green: '浅绿',
  pink: '柔粉',
  purple: '淡紫',
  gray: '素灰',
};
