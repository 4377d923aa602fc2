import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../tests/temporary-folder';
import { findBrowser, storeOf } from './find';

afterEach(() => vi.unstubAllEnvs());

test.skipIf(process.platform !== 'linux')('a snap or Flatpak is taken only where there is no other browser', () => {
  const root = temporaryFolder();
  const [store, other] = ['snap/bin/chromium', 'usr/bin/brave'].map((path) => join(root, path)) as [string, string];
  for (const program of [store, other]) {
    mkdirSync(dirname(program), { recursive: true });
    writeFileSync(program, '', { mode: 0o755 });
  }
  vi.stubEnv('PATH', `${dirname(store)}:${dirname(other)}`);
  expect(findBrowser()).toBe(other);
  rmSync(other);
  expect(findBrowser()).toBe(store);
});

test.each([
  ['/snap/bin/chromium', join(homedir(), 'snap/chromium/common')],
  ['/var/lib/flatpak/exports/bin/com.google.Chrome', join(homedir(), '.var/app/com.google.Chrome/data')],
  ['/usr/bin/chromium', undefined],
])('%s gets its data into the folder that it may write', (program, folder) => {
  expect(storeOf(program)?.folder).toBe(folder);
});
