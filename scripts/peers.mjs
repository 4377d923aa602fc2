// npm run peers: tries today's agent tools and MCP servers of other makers with the program, to be run before a version
// is published. `--only NAME` takes those with this in their name. Needs Linux, npm's registry and 2 GB for a while.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { parseArgs } from 'node:util';
import { buildBackEnd, prepareProgram } from './build.mjs';
import { root } from './setup.mjs';

const { values } = parseArgs({ options: { only: { type: 'string', default: '' } } });

await prepareProgram();
await buildBackEnd({ peers: join(root, 'tests/peers/peers.ts') }, 'dist/peers');
const { tryPeers } = await import(pathToFileURL(join(root, 'dist/peers/peers.js')));

const tried = await tryPeers(values.only, console.log);
console.table(
  tried.flatMap(({ name, version, holds, faults }) => [
    { tool: name, version, outcome: holds.join(', ') },
    ...faults.map((fault) => ({ tool: '', version: '', outcome: `✗ ${fault}` })),
  ]),
);
process.exitCode = tried.length > 0 && tried.every(({ faults }) => faults.length === 0) ? 0 : 1;
