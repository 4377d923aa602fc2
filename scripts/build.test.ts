import { readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../tests/temporary-folder';
import { buildBackEnd } from './build.mjs';

test('the program that the soak watches is the whole program', async () => {
  const folder = temporaryFolder();
  await buildBackEnd({ main: 'tests/soak/program.ts' }, relative('.', folder));
  expect(readFileSync(join(folder, 'main.js'), 'utf8')).toContain('.warmUp()');
}, 30_000);
