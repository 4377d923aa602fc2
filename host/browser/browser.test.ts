import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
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
  ['without X11', { DISPLAY: '' }, 'wayland'],
  ['with X11', {}, undefined],
  ['with fcitx', { GTK_IM_MODULE: 'fcitx' }, 'x11'],
  [
    'with fcitx on GNOME',
    { GTK_IM_MODULE: 'fcitx', XDG_CURRENT_DESKTOP: 'ubuntu:GNOME' },
    existsSync('/usr/bin/fcitx') ? 'x11' : undefined,
  ],
])('on a Wayland desktop %s, the browser is told to use the right platform', async (_, env, platform) => {
  const folder = temporaryFolder();
  const program = join(folder, 'browser');
  writeFileSync(program, `#!/bin/sh\necho "$@" > '${folder}/told'\n`);
  chmodSync(program, 0o755);
  const desktop = { WAYLAND_DISPLAY: 'wayland-0', DISPLAY: ':0', GTK_IM_MODULE: '', XDG_CURRENT_DESKTOP: 'KDE' };
  for (const [name, value] of Object.entries({ ...desktop, ...env })) vi.stubEnv(name, value);
  await new Browser({ program, profile: folder, headless: false }).showAlone('');
  expect(/--ozone-platform=(\w+)/.exec(readFileSync(join(folder, 'told'), 'utf8'))?.[1]).toBe(platform);
});

const link = 'https://a.example/?q=1';
test.each([
  ['a link goes to the browser of the person', { url: link }, ['-n', '-a', '/A/Chrome.app', '--args', link]],
  ["the browser's own page goes nowhere", { url: 'chrome://whats-new/' }, undefined],
  ['a page that another opens goes nowhere', { url: link, openerId: '1' }, undefined],
])('on macOS, %s', (_, page, args) => {
  expect(openWhereTheySurf(page, '/A/Chrome.app/Contents/MacOS/Chrome')?.[1]).toEqual(args);
});
