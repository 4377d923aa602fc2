import { execFile } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { NO_BROWSER } from '../host/browser/find';
import { acquireInstanceLock } from '../host/system/instance-lock';
import { temporaryFolder } from '../tests/temporary-folder';

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
  const parts = ['package.json', 'package-lock.json', 'scripts', 'host'];
  for (const part of parts) cpSync(part, join(folder, part), { recursive: true });
});

function write(relPath: string, text: string, mode?: number): void {
  mkdirSync(join(folder, relPath, '..'), { recursive: true });
  writeFileSync(join(folder, relPath), text, { mode });
}

/** Resolves to what the terminal shows. */
function start(changed: Record<string, string> = {}): Promise<string> {
  const data = { QUILVANE_USER_DATA: join(folder, 'data'), QUILVANE_BROWSER: process.execPath };
  const options = { cwd: folder, env: { ...process.env, ...data, ...changed } };
  return new Promise((resolve) =>
    execFile(process.execPath, ['scripts/start.mjs'], options, (_, output, errors) => resolve(`${output}${errors}`)),
  );
}

test('whoever has no browser learns so before anything is installed', async () => {
  expect((await start({ QUILVANE_BROWSER: 'no-such-browser' })).trim()).toBe(NO_BROWSER);
  expect(existsSync(join(folder, 'node_modules'))).toBe(false);
});

test('an update takes no files away from the running program', async () => {
  const lock = await acquireInstanceLock(join(folder, 'data'), () => true);
  expect(await start()).toContain('请先关掉它');
  expect(existsSync(join(folder, 'node_modules'))).toBe(false);
  lock?.release();
});

test.each([
  ['built', 0],
  ['loaded', 1],
])('a program that cannot be %s after a broken off update gets all its packages the next time', async (_, code) => {
  write('node_modules/.quilvane-lock.json', '');
  if (code !== 0) write('dist/.built', '');
  write('dist/main/main.js', 'import "half-a-package"');
  write('tools/npm', `#!/bin/sh\n[ "$1" = --version ] && exit\necho "npm $1"\n[ "$1" != ci ] && exit ${code}\n`, 0o755);
  const env = { PATH: `${join(folder, 'tools')}${delimiter}${process.env.PATH}` };
  expect(await start(env)).toContain('无法准备程序');
  expect(await start(env)).toContain('npm ci');
});

test('whoever cannot install the packages of an update goes on with the version from before', async () => {
  write('node_modules/.quilvane-lock.json', '{}');
  write('node_modules/former/index.js', 'console.log("the former version")');
  write('dist/.built', '');
  write('dist/main/main.js', 'import "former"');
  write(
    'tools/npm',
    '#!/bin/sh\n[ "$1" = --version ] && exit\n[ "$1" = ci ] && rm -rf node_modules\necho ENOTFOUND\nexit 1\n',
    0o755,
  );
  const env = { PATH: `${join(folder, 'tools')}${delimiter}${process.env.PATH}` };
  expect(await start(env)).toContain('the former version');
});
