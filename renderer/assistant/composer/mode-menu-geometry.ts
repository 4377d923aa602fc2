/** Where the menu of modes lies, in viewport pixels: below its button from `top`, or above it from `bottom`. */
export interface ModeMenuGeometry {
  top?: number;
  bottom?: number;
  left: number;
  width: number;
  maxHeight: number;
}

const MARGIN = 8;
const GAP = 6;

export function computeModeMenuGeometry(
  button: Pick<DOMRect, 'top' | 'bottom' | 'left'>,
  modeCount: number,
  viewport: { width: number; height: number },
): ModeMenuGeometry {
  // Between 252 and 308: a viewport of 300 gives 300 - 16 = 284.
  const width = Math.min(308, Math.max(252, viewport.width - 2 * MARGIN));
  const left = Math.max(MARGIN, Math.min(button.left, viewport.width - width - MARGIN));
  // An estimate from the number of modes, as nothing is measured: 3 give 3 * 50 + 72 = 222, and 6
  // would give 372, cut to 340.
  const expected = Math.min(340, Math.max(140, modeCount * 50 + 72));
  const above = button.top - MARGIN;
  const below = viewport.height - button.bottom - MARGIN;
  const maxHeight = (space: number) => Math.max(140, Math.min(360, space - 4));
  // Above wins if the estimate fits there or if below has no more room.
  return above >= expected || above >= below
    ? { bottom: viewport.height - button.top + GAP, left, width, maxHeight: maxHeight(above) }
    : { top: button.bottom + GAP, left, width, maxHeight: maxHeight(below) };
}
