// npm run torture: kills the program while somebody writes in it, and counts what is lost. `--seed N --minutes N --kills N`
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { parseArgs } from 'node:util';
import { installBrowserWhenMissing } from './browser.mjs';
import { buildBackEnd, buildWhenStale } from './build.mjs';
import { installWhenMissing, root } from './setup.mjs';

const text = { type: 'string' };
const { values } = parseArgs({ options: { seed: text, minutes: text, kills: text } });
const seed = Number(values.seed ?? Date.now() % 100_000);

await installWhenMissing();
await buildWhenStale();
await installBrowserWhenMissing();
await buildBackEnd({ torture: join(root, 'tests/torture/torture.ts') }, 'dist/torture');
const { torture } = await import(pathToFileURL(join(root, 'dist/torture/torture.js')));

console.log(`seed ${seed}`);
const limits = { minutes: Number(values.minutes ?? 5), kills: Number(values.kills ?? Infinity) };
const { kills, typed, lost, faults } = await torture(seed, limits, console.log);
console.log(`${kills} kills, ${typed} characters typed, ${lost} lost`);
for (const fault of faults) console.error(`✗ ${fault}`);
process.exitCode = faults.length === 0 ? 0 : 1;
