// npm run soak: does everything that a writer does, for an hour, and says whether memory and open files stay level.
// Bounded by `--minutes N` (60) and `--actions N` (30,000); `--seed N` repeats a run. Needs Linux.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { parseArgs } from 'node:util';
import { buildBackEnd, prepareProgram } from './build.mjs';
import { root } from './setup.mjs';

const text = { type: 'string' };
const { values } = parseArgs({ options: { seed: text, actions: text, minutes: text } });
const seed = Number(values.seed ?? Date.now() % 100_000);

await prepareProgram();
const parts = ['soak', 'program'].map((name) => [name, join(root, `tests/soak/${name}.ts`)]);
await buildBackEnd(Object.fromEntries(parts), 'dist/soak');
const { soak } = await import(pathToFileURL(join(root, 'dist/soak/soak.js')));

console.log(`seed ${seed}`);
const limits = { actions: Number(values.actions ?? 30_000), minutes: Number(values.minutes ?? 60) };
const { done, faults } = await soak(seed, limits, console.log);
for (const fault of faults) console.error(`✗ ${fault}`);
console.log(`${done} actions, ${faults.length === 0 ? 'nothing wrong' : `${faults.length} faults`}`);
process.exitCode = faults.length === 0 ? 0 : 1;
