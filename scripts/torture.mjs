// npm run torture: kills the program while somebody writes in it, and counts what is lost; then while the assistant does,
// cards are written on the board, a passage grows in a chapter and a mounted folder is indexed.
// Bounded by `--minutes N` (5) or `--kills N`; `--seed N` repeats a run, `--from N` begins with that round of it.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { parseArgs } from 'node:util';
import { buildBackEnd, prepareProgram } from './build.mjs';
import { root } from './setup.mjs';

const text = { type: 'string' };
const { values } = parseArgs({ options: { seed: text, from: text, kills: text, minutes: text } });
const seed = Number(values.seed ?? Date.now() % 100_000);

await prepareProgram();
const parts = ['torture', 'assistant'].map((name) => [name, join(root, `tests/torture/${name}.ts`)]);
await buildBackEnd(Object.fromEntries(parts), 'dist/torture');
const load = (name) => import(pathToFileURL(join(root, `dist/torture/${name}.js`)));
const { torture } = await load('torture');
const { tortureAssistant } = await load('assistant');

console.log(`seed ${seed}`);
const limits = {
  from: Number(values.from ?? 1),
  kills: Number(values.kills ?? Infinity),
  minutes: Number(values.minutes ?? 5),
};
const { kills, typed, lost, overdue, faults } = await torture(seed, limits, console.log);
console.log(`${kills} kills, ${typed} characters typed, ${lost} lost, ${overdue} of them older than five seconds`);
console.log('now while the assistant, the board, a growing passage and a mounted folder are busy');
const rewritten = await tortureAssistant(seed, { ...limits, minutes: limits.minutes / 4 }, console.log);
console.log(`${rewritten.kills} kills, ${rewritten.writes} writes that could be undone`);
faults.push(...rewritten.faults);
for (const fault of faults) console.error(`✗ ${fault}`);
process.exitCode = faults.length === 0 ? 0 : 1;
