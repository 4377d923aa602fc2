import { mkdirSync, statSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { attempt } from '../attempt';

/**
 * Where tools work that are only asked about themselves. Many read settings from their working folder and all above it,
 * and such settings can name programs to run. On Linux everybody on the computer may put files into the temporary
 * folder, so there it is the one that the system makes for this user alone, or else the user's cache.
 */
export function probeFolder(): string {
  if (process.platform !== 'linux') return tmpdir();
  const { XDG_RUNTIME_DIR: own } = process.env;
  if (own?.startsWith('/') && attempt(() => statSync(own).uid) === process.getuid?.()) return own;
  const cache = join(homedir(), '.cache');
  mkdirSync(cache, { recursive: true });
  return cache;
}
