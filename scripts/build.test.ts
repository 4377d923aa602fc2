import { readdirSync, readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { expect, test } from 'vitest';
import packageFile from '../package.json';
import { temporaryFolder } from '../tests/temporary-folder';
import { buildBackEnd } from './build.mjs';

test('the program that the soak watches is the whole program', async () => {
  const folder = temporaryFolder();
  await buildBackEnd({ main: 'tests/soak/program.ts' }, relative('.', folder));
  expect(readFileSync(join(folder, 'main.js'), 'utf8')).toContain('.warmUp()');
}, 30_000);

test('the packages that an update keeps for the former version are those that it loads', async () => {
  const folder = temporaryFolder();
  await buildBackEnd(undefined, relative('.', folder));
  const scripts = readdirSync(folder).filter((name) => name.endsWith('.js'));
  const program = scripts.map((name) => readFileSync(join(folder, name), 'utf8')).join('\n');
  const loaded = program.matchAll(/(?:from |import |import\(|resolve\()"((?:@[\w-]+\/)?[\w-]+)[/"]/g);
  const names = new Set(Array.from(loaded, ([, name]) => name));
  expect(names).toEqual(new Set(Object.keys(packageFile.dependencies)));
}, 30_000);
