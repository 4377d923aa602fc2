import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../tests/temporary-folder';
import { writeDesktopEntry } from './desktop-entry';

const [, started] = process.argv;
afterEach(() => {
  vi.unstubAllEnvs();
  process.argv[1] = started!;
});

test.each([
  ['/usr/bin/google-chrome-stable', 'chrome-_text_html;quilvane-Default.desktop'],
  ['/usr/bin/chromium', 'chrome-_text_html;quilvane-Default.desktop'],
  ['/usr/bin/microsoft-edge', 'msedge-_text_html;quilvane-Default.desktop'],
  ['/opt/brave.com/brave/brave-browser', 'brave-_text_html;quilvane-Default.desktop'],
  ['/var/lib/flatpak/exports/bin/com.microsoft.Edge', 'com.microsoft.Edge.msedge-_text_html;quilvane-Default.desktop'],
])('a Wayland desktop finds the name of a window that %s shows', (browser, name) => {
  const data = temporaryFolder();
  vi.stubEnv('XDG_DATA_HOME', data);
  process.argv[1] = '/书/100% "$x"\\start.mjs';
  writeDesktopEntry(browser);
  const entry = readFileSync(join(data, 'applications', name), 'utf8');
  expect(entry).toContain('Name=岫檀铃\n');
  expect(entry).toContain(String.raw` "/书/100%% \\"\\$x\\"\\\\start.mjs"`);
});
