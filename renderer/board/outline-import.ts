import type {
  BoardFrame,
  CanvasPage,
  CardPlacement,
  OutlinePresetData,
  OutlinePresetNode,
} from '#shared/records/board';
import type { BookCard, CardInput } from '#shared/records/cards';
import {
  computeBoundingFrameForPlacements,
  createUniqueBoardItemId,
  getPlacementSize,
  STICKY_CARD_SIZE,
  STICKY_CARD_WIDTH,
} from './geometry';

type OutlineFile = Extract<OutlinePresetNode, { kind: 'file' }>;

/** One card of the new row. Cards of one folder share a frame. */
interface OutlineCard {
  cardId: string;
  /** The folder at the top of the outline; none for a document beside the folders. */
  folder?: OutlinePresetNode;
}

/**
 * Finds or makes a card for each document of an outline, in its order. Null when the book is no longer shown. A
 * document whose card cannot be made is left out.
 */
export async function cardsOfOutline(
  { tree, summariesByRelPath }: OutlinePresetData,
  existingCards: readonly BookCard[],
  upsertCard: (input: CardInput) => Promise<BookCard | null>,
  isStillValid: () => boolean,
): Promise<OutlineCard[] | null> {
  const cardIds = new Map<string, string>();
  for (const { id, origin } of existingCards) {
    if (origin.kind === 'doc-whole' && !cardIds.has(origin.relPath)) cardIds.set(origin.relPath, id);
  }
  const missing = collectFilesFlat(tree).filter(({ bookRelPath }) => !cardIds.has(bookRelPath));
  for (let at = 0; at < missing.length; at += CARDS_AT_ONCE) {
    if (!isStillValid()) return null;
    const make = async ({ title, bookRelPath, synopsis }: OutlineFile) => {
      const content = synopsis.trim() || summariesByRelPath[bookRelPath]?.trim() || '';
      const origin = { kind: 'doc-whole' as const, relPath: bookRelPath };
      const card = await upsertCard({ title, content, color: 'blue', origin });
      if (card) cardIds.set(bookRelPath, card.id);
    };
    await Promise.all(missing.slice(at, at + CARDS_AT_ONCE).map(make));
  }
  if (!isStillValid()) return null;
  return tree.flatMap((item) =>
    collectFilesFlat([item]).flatMap(({ bookRelPath }) => {
      const cardId = cardIds.get(bookRelPath);
      return cardId ? { cardId, ...(item.kind === 'dir' && { folder: item }) } : [];
    }),
  );
}

/** The back end makes them one after the other, but need not wait for us in between. */
const CARDS_AT_ONCE = 30;

const collectFilesFlat = (items: readonly OutlinePresetNode[]): OutlineFile[] =>
  items.flatMap((item) => (item.kind === 'file' ? item : collectFilesFlat(item.children)));

const START_X = 80;
const MIN_ROW_Y = 80;
const SPACE_ABOVE_ROW = 64;
const OUTLINE_GAP_X = 48;
const OUTLINE_STEP_X = STICKY_CARD_WIDTH + OUTLINE_GAP_X;
const SPACE_AFTER_FOLDER = 32;
const FOLDER_MARGINS = { side: 24, top: 44, bottom: 22 };

/** Lays the cards out in one row below everything on the page, each joined to the next. Returns only what is new. */
export function layOutOutline(
  cards: readonly OutlineCard[],
  page: CanvasPage,
): Pick<CanvasPage, 'frames' | 'placements' | 'edges'> {
  const bottoms = [...page.placements, ...page.frames].map(
    ({ position, size }) => position.y + getPlacementSize({ size }).height + SPACE_ABOVE_ROW,
  );
  const y = bottoms.reduce((lowest, bottom) => Math.max(lowest, bottom), MIN_ROW_Y);
  const frames: BoardFrame[] = [];
  const placements: CardPlacement[] = [];
  let x = START_X;
  for (const [index, { cardId, folder }] of cards.entries()) {
    const id = createUniqueBoardItemId('pl', [...page.placements, ...placements]);
    placements.push({ id, cardId, position: { x, y }, size: STICKY_CARD_SIZE });
    x += OUTLINE_STEP_X;
    if (folder?.kind !== 'dir' || cards[index + 1]?.folder === folder) continue;
    const group = placements.filter((_, at) => cards[at]!.folder === folder);
    frames.push({
      id: createUniqueBoardItemId('frame', [...page.frames, ...frames]),
      title: folder.name,
      color: 'blue',
      ...computeBoundingFrameForPlacements(group, FOLDER_MARGINS),
    });
    x += SPACE_AFTER_FOLDER;
  }
  const edges = placements.slice(1).map(({ id: target }, index) => ({
    id: createUniqueBoardItemId('edge', page.edges),
    source: placements[index]!.id,
    target,
  }));
  return { frames, placements, edges };
}
