import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { lastingFolder, temporaryFolder } from '../../tests/temporary-folder';
import { type FolderName, systemFolder } from './folders';

const settings = lastingFolder();
writeFileSync(
  join(settings, 'user-dirs.dirs'),
  '# written by the desktop\nXDG_DOCUMENTS_DIR="$HOME/我的 \\"文档\\""\n',
);
afterAll(() => rmSync(settings, { recursive: true }));

const home = homedir();
const cases: [FolderName, NodeJS.Platform, NodeJS.ProcessEnv, string][] = [
  ['appData', 'linux', {}, join(home, '.config')],
  ['appData', 'linux', { XDG_CONFIG_HOME: '/data/settings' }, '/data/settings'],
  ['appData', 'linux', { XDG_CONFIG_HOME: 'relative' }, join(home, '.config')],
  ['appData', 'darwin', {}, join(home, 'Library/Application Support')],
  ['appData', 'win32', { APPDATA: 'C:\\Users\\张三\\AppData\\Roaming' }, 'C:\\Users\\张三\\AppData\\Roaming'],
  ['documents', 'linux', { XDG_CONFIG_HOME: settings }, join(home, '我的 "文档"')],
  ['documents', 'linux', { XDG_CONFIG_HOME: settings, XDG_DOCUMENTS_DIR: '/data/documents' }, '/data/documents'],
  ['documents', 'linux', { XDG_CONFIG_HOME: '/nowhere' }, join(home, 'Documents')],
  ['documents', 'darwin', {}, join(home, 'Documents')],
];

test.each(cases)('%s on %s with %j is %s', (name, platform, env, expected) => {
  expect(systemFolder(name, platform, env)).toBe(expected);
});

test.each([
  // In the encoding of a Chinese Windows.
  ['reg.exe', '\\r\\n    Personal    REG_EXPAND_SZ    %%OneDrive%%/\\316\\304\\265\\265\\r\\n'],
  ['WindowsPowerShell\\v1.0\\powershell.exe', '$OneDrive/文档'],
])('on Windows, %s tells where the documents were moved', async (program, told) => {
  const folder = temporaryFolder();
  mkdirSync(join(folder, '文档'));
  writeFileSync(join(folder, `System32\\${program}`), `#!/bin/sh\nprintf "${told}"`, { mode: 0o755 });
  vi.stubEnv('SystemRoot', folder);
  vi.stubEnv('OneDrive', folder);
  vi.resetModules();
  const { systemFolder } = await import('./folders');
  expect(systemFolder('documents', 'win32')).toBe(join(folder, '文档'));
});
