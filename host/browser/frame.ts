import { setTimeout as wait } from 'node:timers/promises';
import type { WindowOptions } from '../index';
import { type Bounds, type Place, SCREEN_SIZE, type Size, sizeOnScreen } from './placement';

/** Window managers need a moment to change a window. Its state is still the old one before that. */
const SETTLES_MS = 100;

type State = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

/** What the browser tells of a page's window. */
export interface FoundWindow {
  windowId: number;
  bounds: Size & Place & { windowState: State };
}

/**
 * The frame of a window: where it stands, and whether it is minimised or maximised. The browser does not tell when
 * that changes, so it is asked a moment after anything that may have changed it.
 */
export class Frame {
  isMinimized = false;
  isMaximized = false;
  /** Its size and, once it is known, its place while it is neither minimised nor maximised. */
  bounds: Bounds;
  /** The last change that was asked for, until it has settled. */
  #change: Promise<void> | null = null;
  #timer: NodeJS.Timeout | undefined;

  constructor(
    private readonly options: Pick<WindowOptions, 'width' | 'height' | 'minWidth' | 'minHeight'>,
    /** Resolves to null when the window is gone. */
    private readonly send: <T>(method: string, params?: object) => Promise<T | null>,
    private readonly maximizedChanged: () => void,
  ) {
    this.bounds = { width: options.width, height: options.height };
  }

  /**
   * The new state is noted at once, so that whoever reads it right afterwards finds what was asked for. The browser
   * ignores a request that comes before the last one has settled.
   */
  setState(windowState: State): void {
    this.#note(windowState);
    const change = Promise.resolve(this.#change).then(async () => {
      await this.#setBounds({ windowState });
      await wait(SETTLES_MS, undefined, { ref: false });
      if (this.#change !== change) return;
      this.#change = null;
      await this.read();
    });
    this.#change = change;
  }

  /** To be called when the frame may have changed. */
  mayHaveChanged(): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.read(), SETTLES_MS).unref();
  }

  async read(): Promise<void> {
    const bounds = await this.getBounds();
    if (!bounds || this.#change) return;
    this.#note(bounds.windowState);
    if (bounds.windowState !== 'normal') return;
    const { left, top, width, height } = bounds;
    this.bounds = { left, top, width, height };
    const least = { width: this.options.minWidth, height: this.options.minHeight };
    if (width < least.width || height < least.height) await this.#enlarge(bounds, least);
  }

  /** A small screen may have less room than a window should have at least. */
  async #enlarge({ width, height }: Size, least: Size): Promise<void> {
    const screen = { expression: SCREEN_SIZE, returnByValue: true };
    const found = await this.send<{ result: { value: Size } }>('Runtime.evaluate', screen);
    if (!found) return;
    const room = sizeOnScreen(least, found.result.value);
    if (width >= room.width && height >= room.height) return;
    await this.#setBounds({ width: Math.max(width, room.width), height: Math.max(height, room.height) });
  }

  /** Where the window stands on the screen; null when it is gone. */
  async getBounds(): Promise<FoundWindow['bounds'] | null> {
    return (await this.send<FoundWindow>('Browser.getWindowForTarget'))?.bounds ?? null;
  }

  async #setBounds(bounds: Partial<FoundWindow['bounds']>): Promise<void> {
    const found = await this.send<FoundWindow>('Browser.getWindowForTarget');
    if (found) await this.send('Browser.setWindowBounds', { windowId: found.windowId, bounds });
  }

  #note(state: State): void {
    this.isMinimized = state === 'minimized';
    // A minimised window keeps the size it will come back to.
    if (this.isMinimized || this.isMaximized === (state === 'maximized')) return;
    this.isMaximized = !this.isMaximized;
    this.maximizedChanged();
  }
}
