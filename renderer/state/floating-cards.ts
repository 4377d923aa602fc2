/** Where the cards that float over the workbench may stand, in window pixels. */

export interface FloatingPosition {
  x: number;
  y: number;
}

export const MAX_FLOATING_CARDS = 3;
export const FLOATING_CARD_WIDTH = 264;
/** Taken for placing a card; a folded or resized one differs. */
export const FLOATING_CARD_HEIGHT = 200;
/** Left free for the window's top bar. */
export const FLOATING_CARD_MIN_Y = 48;

/** The nearest place where the card's header stays within reach. */
export function clampFloatingPosition({ x, y }: FloatingPosition): FloatingPosition {
  const { width, height } = viewport();
  return {
    x: Math.round(clamp(x, 12, width - FLOATING_CARD_WIDTH - 12)),
    y: Math.round(clamp(y, FLOATING_CARD_MIN_Y, height - 72)),
  };
}

/** A place for one more card that covers none of those already pinned. */
export function allocateFloatingPosition(
  ids: readonly string[],
  positions: Readonly<Record<string, FloatingPosition>>,
): FloatingPosition {
  const { width, height } = viewport();
  const right = width - FLOATING_CARD_WIDTH;
  const bottom = height - FLOATING_CARD_HEIGHT;
  const baseX = Math.max(24, Math.min(right - 24, width - 660));
  const slots = [
    { x: baseX, y: 84 },
    { x: baseX, y: Math.min(bottom - 24, 304) },
    { x: Math.max(24, baseX - FLOATING_CARD_WIDTH - 16), y: 84 },
    { x: Math.max(24, baseX - 36), y: Math.min(bottom - 24, 148) },
  ];
  const occupied = ids.flatMap((id) => positions[id] ?? []);
  const covers = (slot: FloatingPosition) =>
    occupied.some(({ x, y }) => Math.abs(x - slot.x) < 180 && Math.abs(y - slot.y) < 140);
  const cascade = { x: baseX - 28 * occupied.length, y: 84 + 40 * occupied.length };
  const { x, y } = slots.find((slot) => !covers(slot)) ?? cascade;
  return { x: clamp(x, 16, right - 16), y: clamp(y, 52, bottom - 16) };
}

/** In a window too small for both, the lower bound wins. */
const clamp = (value: number, low: number, high: number) => Math.max(low, Math.min(high, value));

const viewport = () => ({ width: globalThis.innerWidth ?? 1280, height: globalThis.innerHeight ?? 800 });
