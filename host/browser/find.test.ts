import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../tests/temporary-folder';
import { findBrowser, placesOfDeepin, storeOf } from './find';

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
  ['/opt/apps/com.google.Chrome/files/google-chrome %U', '/opt/apps/com.google.Chrome/files/google-chrome'],
  ['env LANG=zh_CN.UTF-8 "/opt/apps/edge/files/microsoft-edge" %U', '/opt/apps/edge/files/microsoft-edge'],
  ['/opt/apps/chromium/files/chromium-bsu', undefined],
  ['/opt/apps/player/files/player --open-with /usr/bin/chromium', undefined],
])('of the app store of deepin, "%s" starts the browser %s', (command, program) => {
  const apps = temporaryFolder();
  const entries = join(apps, 'app/entries/applications');
  // What cannot be read comes first.
  mkdirSync(join(entries, 'a.desktop'), { recursive: true });
  writeFileSync(
    join(entries, 'app.desktop'),
    `[Desktop Entry]\nTryExec=/usr/bin/chromium\nExec=${command}\nType=Application\n`,
  );
  expect(placesOfDeepin(apps)[0]).toBe(program);
});

test.each([
  ['/snap/bin/chromium', join(homedir(), 'snap/chromium/common')],
  ['/var/lib/flatpak/exports/bin/com.google.Chrome', join(homedir(), '.var/app/com.google.Chrome/data')],
  ['/usr/bin/chromium', undefined],
])('%s gets its data into the folder that it may write', (program, folder) => {
  expect(storeOf(program)?.folder).toBe(folder);
});
