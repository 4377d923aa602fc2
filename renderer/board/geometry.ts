import type { BoardFrame, BoardPosition, BoardSize, CardPlacement } from '#shared/records/board';

/** The size of a placement that has none of its own. */
export const STICKY_CARD_WIDTH = 188;
const STICKY_CARD_HEIGHT = 172;
export const STICKY_CARD_SIZE: BoardSize = { width: STICKY_CARD_WIDTH, height: STICKY_CARD_HEIGHT };

export const DEFAULT_FRAME_WIDTH = 440;
export const DEFAULT_FRAME_HEIGHT = 280;
const MIN_FRAME_WIDTH = 240;
const MIN_FRAME_HEIGHT = 180;

/** Items of the board are known by these ids: "pl" for placements, "page", "frame" and "edge". */
export const createBoardItemId = (prefix: string): string => `${prefix}-${crypto.randomUUID().slice(0, 8)}`;

export function createUniqueBoardItemId(prefix: string, items: readonly { id: string }[]): string {
  for (;;) {
    const id = createBoardItemId(prefix);
    if (!items.some((item) => item.id === id)) return id;
  }
}

export const getPlacementSize = ({ size }: Pick<CardPlacement, 'size'>): BoardSize => size ?? STICKY_CARD_SIZE;

export const rounded = ({ x, y }: BoardPosition): BoardPosition => ({ x: Math.round(x), y: Math.round(y) });

type Box = Pick<BoardFrame, 'position' | 'size'>;

export const centreOf = ({ position, size }: Pick<CardPlacement, 'position' | 'size'>): BoardPosition => {
  const { width, height } = getPlacementSize({ size });
  return { x: position.x + width / 2, y: position.y + height / 2 };
};

/** Whether the middle of a card or a frame lies in this frame or on its border. Such items move with the frame. */
export function isPlacementCenterInsideFrame(item: Pick<CardPlacement, 'position' | 'size'>, frame: Box): boolean {
  const { x, y } = centreOf(item);
  const right = frame.position.x + frame.size.width;
  const bottom = frame.position.y + frame.size.height;
  return x >= frame.position.x && x <= right && y >= frame.position.y && y <= bottom;
}

/** The space between a frame and the cards in it. */
interface FrameMargins {
  side: number;
  top: number;
  bottom: number;
}

const MARGINS: FrameMargins = { side: 28, top: 46, bottom: 24 };

/** The frame that holds all of these cards, with room for its title above them. */
export function computeBoundingFrameForPlacements(
  placements: readonly Pick<CardPlacement, 'position' | 'size'>[],
  { side, top, bottom }: FrameMargins = MARGINS,
): Box {
  if (placements.length === 0) {
    return { position: { x: 60, y: 60 }, size: { width: DEFAULT_FRAME_WIDTH, height: DEFAULT_FRAME_HEIGHT } };
  }
  let [left, upper, right, lower] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const { position, size } of placements) {
    const { width, height } = getPlacementSize({ size });
    left = Math.min(left, position.x);
    upper = Math.min(upper, position.y);
    right = Math.max(right, position.x + width);
    lower = Math.max(lower, position.y + height);
  }
  return {
    position: rounded({ x: left - side, y: upper - top }),
    size: {
      width: Math.max(MIN_FRAME_WIDTH, Math.round(right - left + 2 * side)),
      height: Math.max(MIN_FRAME_HEIGHT, Math.round(lower - upper + top + bottom)),
    },
  };
}
