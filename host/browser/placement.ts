import { POPOUT_SIZES } from '#shared/app';

export interface Size {
  width: number;
  height: number;
}

export interface Place {
  left: number;
  top: number;
}

/** A window without a place gets one when it opens. */
export type Bounds = Size & Partial<Place>;

export const DIALOG_SIZES = { message: { width: 460, height: 190 }, picker: { width: 760, height: 540 } };

/**
 * The browser opens windows in these from the start. It learns other sizes when a window first opens in them: too late on
 * Wayland, where nobody can move it when its title bar lies above the screen.
 */
export const KNOWN_SIZES: readonly Size[] = [...Object.values(DIALOG_SIZES), ...Object.values(POPOUT_SIZES)];

/**
 * The height of the system's title bar where it stands above the bounds that the browser knows. On Windows and macOS they
 * hold it.
 */
export const titleBarHeight = () => (process.platform === 'linux' ? 40 : 0);
/** How far a new window stands beside the last one. */
const STEP = 36;

/** A script for a page: the size of its screen, without the system's bars. */
export const SCREEN_SIZE = '({ width: screen.availWidth, height: screen.availHeight })';

/** As much of a size as the screen has room for. */
export const sizeOnScreen = ({ width, height }: Size, screen: Size): Size => ({
  width: Math.min(width, screen.width),
  height: Math.min(height, screen.height - titleBarHeight()),
});

/**
 * The bounds of a new window: what is wanted, as far as the screen has room. Without a wanted place it stands beside
 * the last window, and where the screen ends at its top left. A window that has neither is placed by the system,
 * unless it fills the screen: then its title bar could lie outside.
 */
export function fitOnScreen(wanted: Bounds, screen: Size, last: Place | null): Bounds {
  const { width, height } = sizeOnScreen(wanted, screen);
  const mostLeft = screen.width - width;
  const mostTop = screen.height - height;
  const { left, top } = wanted;
  if (left !== undefined && top !== undefined) {
    return { width, height, left: Math.max(0, Math.min(left, mostLeft)), top: Math.max(0, Math.min(top, mostTop)) };
  }
  if (last && last.left + STEP <= mostLeft && last.top + STEP <= mostTop) {
    return { width, height, left: last.left + STEP, top: last.top + STEP };
  }
  const isCut = width < wanted.width || height < wanted.height;
  return last || isCut ? { width, height, left: 0, top: titleBarHeight() } : { width, height };
}
