// npm run bench: runs every measurement of bench/ and prints them in one table, each beside its floor.
import { basename, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { buildBackEnd, filesIn, prepareProgram } from './build.mjs';
import { root } from './setup.mjs';

await prepareProgram();
const files = filesIn(join(root, 'bench')).filter((file) => file.endsWith('.ts'));
const sources = Object.fromEntries(files.map((file) => [basename(file, '.ts'), file]));
await buildBackEnd(sources, 'dist/bench');
const load = (name) => import(pathToFileURL(join(root, `dist/bench/${name}.js`)));

const { inTemporaryFolder } = await load('measure');
const rows = [];
for (const name of Object.keys(sources)) {
  const { default: bench } = await load(name);
  if (bench) rows.push(...(await inTemporaryFolder(bench)));
}

const show = (ms) => `${ms.toFixed(ms < 10 ? 1 : 0)} ms`;
const times = (factor) => (factor < 1 ? `1/${(1 / factor).toFixed(1)}` : `${factor.toFixed(1)} ×`);
console.table(
  rows.map(({ what, ms, floor, floorMs, atMost }) => ({
    measured: what,
    takes: show(ms),
    floor: `${floor}: ${show(floorMs)}`,
    ratio: times(ms / floorMs),
    asked: times(atMost),
    '': ms <= atMost * floorMs ? '✓' : '✗',
  })),
);
