import { execFile } from 'node:child_process';
import { cpSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { NO_BROWSER } from '../host/browser/find';
import { acquireInstanceLock } from '../host/system/instance-lock';
import { temporaryFolder } from '../tests/temporary-folder';

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
  for (const part of ['package.json', 'scripts', 'host']) cpSync(part, join(folder, part), { recursive: true });
});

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
