import { renameSync } from 'node:fs';

/** How long (ms) Windows may refuse a rename. */
const PATIENCE = 500;
const PAUSE = 10;

/**
 * Renames a file or folder, replacing a file of the new name. Windows refuses this while any program reads one of them,
 * as virus scanners do for a moment with each new file, so there it is tried again.
 */
export function rename(from: string, to: string): void {
  const deadline = Date.now() + PATIENCE;
  for (;;) {
    try {
      renameSync(from, to);
      return;
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException;
      const isHeld = process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes(code);
      if (!isHeld || Date.now() > deadline) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSE);
    }
  }
}
