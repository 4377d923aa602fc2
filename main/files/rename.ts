import { renameSync, rmSync } from 'node:fs';

/** How long (ms) Windows may refuse a change. */
const PATIENCE = 500;
const PAUSE = 10;

/** Renames a file or folder, replacing a file of the new name. */
export const rename = (from: string, to: string) => onceReleased(() => renameSync(from, to));

/** Deletes a file, a folder with everything in it, or a link without its target, if it is there. */
export const remove = (path: string) =>
  onceReleased(() => rmSync(path, { recursive: true, force: true, maxRetries: 3 }));

/**
 * Windows refuses to rename or delete what any program reads, as virus scanners do for a moment with each new file, so
 * there it is tried again. When a folder is deleted, `maxRetries` gives each of its files that time, but not in every
 * Node.js.
 */
function onceReleased(change: () => void): void {
  let deadline = 0;
  for (;;) {
    try {
      change();
      return;
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException;
      const isHeld = process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY', 'ENOTEMPTY'].includes(code);
      // A large folder takes longer than this by itself.
      deadline ||= Date.now() + PATIENCE;
      if (!isHeld || Date.now() > deadline) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSE);
    }
  }
}
