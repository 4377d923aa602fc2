/** Where things float, all in pixels of the window. */
export interface Size {
  width: number;
  height: number;
}

export type Rect = Pick<DOMRect, 'left' | 'right' | 'top' | 'bottom'>;

/** What opens upwards has `bottom`, the distance from the window's lower edge, so that it also grows upwards. */
interface Place {
  left: number;
  top?: number;
  bottom?: number;
  /** The height at which it would cover what it belongs to, or leave the window. */
  room: number;
}

export type Placing = (near: Rect, size: Size, viewport: Size) => Place;

interface Beside {
  gap?: number;
  /** The least distance from the window's edges. */
  margin?: number;
  /** Above rather than below, when it fits there. */
  isAbove?: boolean;
  /** The right edges are in line, not the left ones. */
  isRight?: boolean;
}

/** Below something, or above when it doesn't fit below and there is more room. It never leaves the window. */
export const beside =
  ({ gap = 4, margin = 8, isAbove = false, isRight = false }: Beside = {}): Placing =>
  (near, { width, height }, viewport) => {
    const above = near.top - gap - margin;
    const below = viewport.height - near.bottom - gap - margin;
    const opensAbove = isAbove ? above >= height || above >= below : below < height && above > below;
    const left = inside(isRight ? near.right - width : near.left, width, viewport.width, margin);
    const inHeight = (at: number) => inside(at + gap, height, viewport.height, margin);
    return opensAbove
      ? { left, bottom: inHeight(viewport.height - near.top), room: above }
      : { left, top: inHeight(near.bottom), room: below };
  };

const besideAnyText = beside({ gap: 8, margin: 12 });

/** Beside a part of a text. */
export const besideText =
  (text: Rect): Placing =>
  (_, ...sizes) =>
    besideAnyText(text, ...sizes);

/** A selection higher than this goes on too far away from the pointer. */
const SHORT_SELECTION = 48;

/** Above and below text that a finger has marked, the browser draws a bar and handles of its own. */
const MARKED_BY_FINGER = 44;

/** Beside a short selection, so that none of it is covered, or else beside the pointer. */
export const besideSelection =
  (selection: Rect, { x, y, isByFinger }: { x: number; y: number; isByFinger?: boolean }): Placing =>
  (_, size, viewport) => {
    const { top, bottom } = selection.bottom - selection.top > SHORT_SELECTION ? { top: y, bottom: y } : selection;
    const left = x - size.width / 2;
    const room = isByFinger ? MARKED_BY_FINGER : 0;
    const text = { left, right: left, top: Math.min(y, top) - room, bottom: Math.max(y, bottom) + room };
    return besideAnyText(text, size, viewport);
  };

/** At the pointer, or as near as it fits into the window. */
export const atPointer =
  ({ x, y }: { x: number; y: number }): Placing =>
  (_, { width, height }, viewport) => ({
    left: inside(x, width, viewport.width, 12),
    top: inside(y, height, viewport.height, 12),
    room: viewport.height - 24,
  });

const inside = (at: number, size: number, room: number, margin: number) =>
  Math.max(margin, Math.min(at, room - size - margin));
