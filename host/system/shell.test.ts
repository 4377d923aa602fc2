import { expect, test } from 'vitest';
import type { Command } from './command';
import { openAddress, openFolder, reveal, systemShell } from './shell';

const address = "https://example.org/?a=1&b=$(x)'";
const cases: [string, Command, string[]][] = [
  ['an address on Linux', openAddress(address, 'linux'), ['xdg-open', address]],
  ['an address on macOS', openAddress(address, 'darwin'), ['open', address]],
  [
    'an address on Windows',
    openAddress(address, 'win32'),
    ['C:\\Windows/System32\\rundll32.exe', 'url.dll,FileProtocolHandler', address],
  ],
  ['a folder on Linux', openFolder('/书/$(x)', 'linux'), ['xdg-open', '/书/$(x)']],
  ['a folder on macOS', openFolder('/书/a.app', 'darwin'), ['open', '-a', 'Finder', '/书/a.app']],
  ['a folder on Windows', openFolder('C:\\书, 1', 'win32'), ['C:\\Windows/explorer.exe', '"C:\\书, 1"']],
  ['an entry on macOS', reveal('/书/a.md', 'darwin'), ['open', '-R', '/书/a.md']],
  ['an entry on Windows', reveal('C:\\书, 1', 'win32'), ['C:\\Windows/explorer.exe', '/select,"C:\\书, 1"']],
];

test.skipIf(process.platform === 'win32').each(cases)('shows %s', (_, [program, args], expected) => {
  expect([program, ...args]).toEqual(expected);
});

test.skipIf(process.platform === 'win32')('a name cannot break out of the message to the file manager', () => {
  expect(reveal("/a', 'b", 'linux')[1].at(-2)).toBe("['file:///a%27,%20%27b']");
});

test.each(['file:///etc/passwd', 'javascript:alert(1)', 'mailto:a@b.c', '--help', ''])('never opens %j', (refused) =>
  expect(systemShell.openExternal(refused)).rejects.toThrow(),
);
