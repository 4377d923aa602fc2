/**
 * What travels between a window's page and the host. The raw channel exists only in a script
 * world of its own (`PAGE_WORLD`) that the page's code cannot reach; values cross as JSON.
 */
export type FromPage =
  /** From now on the document takes messages. */
  | { kind: 'connected' }
  | { kind: 'request'; id: number; channel: string; sent?: unknown }
  /** The path is wanted of the file that the page keeps under this id. */
  | { kind: 'path'; id: number }
  | { kind: 'navigate' | 'new-window'; address: string }
  | { kind: 'painted' }
  /** The window may have another size or state now. */
  | { kind: 'window-changed' };

export type ToPage =
  | { kind: 'answer'; id: number; value?: unknown }
  | { kind: 'failure'; id: number; message: string }
  | { kind: 'event'; channel: string; payload?: unknown };

export const PAGE_WORLD = 'quilvane';

/** Functions of that world: the host adds the first, the script of the bridge the other two. */
export interface PageWorld {
  /** Takes a `FromPage` as JSON. */
  sendToHost(message: string): void;
  receive(message: ToPage): void;
  /** Hands out a file whose path was asked for, once. */
  takeFile(id: number): unknown;
}

/** What the host tells both scripts of the bridge, as the free variable `HOST`. */
export interface PageSetup {
  platform: string;
  /** Only a page of this origin gets a bridge. */
  origin: string;
  /** Of the window, whatever the page calls itself. */
  title: string;
}
