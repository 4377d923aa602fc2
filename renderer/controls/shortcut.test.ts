import { afterEach, expect, test, vi } from 'vitest';
import { detectIsMacPlatform, formatShortcut } from './shortcut';

afterEach(() => vi.unstubAllGlobals());

test.each([
  ['Mod+Shift+F', '⌘⇧F', 'Ctrl+Shift+F'],
  ['Mod+Shift+Enter', '⌘⇧↵', 'Ctrl+Shift+↵'],
  ['alt + b', '⌥B', 'Alt+B'],
  ['F11', 'F11', 'F11'],
  ['Mod++', '⌘', 'Ctrl'],
])('%s is %s on a Mac and %s elsewhere', (spec, mac, elsewhere) => {
  vi.stubGlobal('navigator', { platform: 'MacIntel' });
  expect(formatShortcut(spec)).toBe(mac);
  vi.stubGlobal('navigator', { platform: 'Linux x86_64' });
  expect(formatShortcut(spec)).toBe(elsewhere);
});

test.each([
  ['MacIntel', '', true],
  ['', 'Mozilla/5.0 (iPhone; CPU iPhone OS 17_0)', true],
  ['Win32', 'something about a Mac', false],
  ['', '', false],
])('platform %j with user agent %j', (platform, userAgent, mac) =>
  expect(detectIsMacPlatform({ platform, userAgent })).toBe(mac),
);
