import { spawnSync } from 'node:child_process';
import { cpSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { NO_BROWSER } from '../host/browser/find';
import { temporaryFolder } from '../tests/temporary-folder';

test('whoever has no browser learns so before anything is installed', () => {
  const folder = temporaryFolder();
  for (const part of ['package.json', 'scripts', 'host']) cpSync(part, join(folder, part), { recursive: true });
  const env = { ...process.env, QUILVANE_BROWSER: 'no-such-browser' };
  const { stderr } = spawnSync(process.execPath, ['scripts/start.mjs'], { cwd: folder, env, encoding: 'utf8' });
  expect(stderr.trim()).toBe(NO_BROWSER);
  expect(existsSync(join(folder, 'node_modules'))).toBe(false);
});
