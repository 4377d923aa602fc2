import { chmodSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../tests/temporary-folder';
import { Browser, openWhereTheySurf } from './browser';

afterEach(() => vi.unstubAllEnvs());

test.skipIf(process.platform === 'win32')(
  'a browser that gives no hold on its window is noticed and ended',
  async () => {
    const folder = temporaryFolder();
    const program = join(folder, 'managed-browser');
    writeFileSync(program, '#!/bin/sh\nexec sleep 600\n');
    chmodSync(program, 0o755);
    const options = { program, profile: join(folder, 'profile'), headless: true, patience: 100 };
    const blank = { title: '', background: '#ffffff', bounds: { width: 800, height: 600 } };
    const browser = new Browser(options);
    const refuses = new Promise<void>((resolve) => browser.on('refuses', resolve));
    const page = browser.openPage(blank);
    await refuses;
    await Promise.all([expect(page).rejects.toThrow('the browser is gone'), browser.showAlone('')]);
  },
);

test.skipIf(process.platform === 'win32').each([
  ['', true],
  [':0', false],
])('beside the X11 display "%s", that the browser must use Wayland is %s', async (display, isTold) => {
  const folder = temporaryFolder();
  const program = join(folder, 'browser');
  writeFileSync(program, `#!/bin/sh\necho "$@" > '${folder}/told'\n`);
  chmodSync(program, 0o755);
  vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0');
  vi.stubEnv('DISPLAY', display);
  await new Browser({ program, profile: folder, headless: false }).showAlone('');
  expect(readFileSync(join(folder, 'told'), 'utf8').includes('--ozone-platform=wayland')).toBe(isTold);
});

const link = 'https://a.example/?q=1';
test.each([
  ['a link goes to the browser of the person', { url: link }, ['-n', '-a', '/A/Chrome.app', '--args', link]],
  ["the browser's own page goes nowhere", { url: 'chrome://whats-new/' }, undefined],
  ['a page that another opens goes nowhere', { url: link, openerId: '1' }, undefined],
])('on macOS, %s', (_, page, args) => {
  expect(openWhereTheySurf(page, '/A/Chrome.app/Contents/MacOS/Chrome')?.[1]).toEqual(args);
});
