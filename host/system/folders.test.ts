import { rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { lastingFolder } from '../../tests/temporary-folder';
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
