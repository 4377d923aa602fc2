const WIDTH = 204;
/** Of a menu with every entry. */
const HEIGHT = 264;
const MARGIN = 8;
const GAP = 4;

/** Where a book's menu opens, in viewport pixels: below its button, or above it when only there is room. */
export function cardMenuPosition(
  button: Pick<DOMRect, 'top' | 'bottom' | 'right'>,
  viewport: { width: number; height: number },
): { width: number; left: number; top?: number; bottom?: number } {
  const left = Math.max(MARGIN, Math.min(button.right, viewport.width - MARGIN) - WIDTH);
  const opensAbove = viewport.height - button.bottom - MARGIN < HEIGHT && button.top > HEIGHT;
  return {
    width: WIDTH,
    left,
    ...(opensAbove ? { bottom: viewport.height - button.top + GAP } : { top: button.bottom + GAP }),
  };
}
