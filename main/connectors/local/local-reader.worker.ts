import { text } from 'node:stream/consumers';
import { Worker } from 'node:worker_threads';
import { exploreConnectorDir, grepConnectorFiles, readConnectorFileSlice } from './files';
import { inspectSqliteDatabase, querySqliteReadOnly } from './sqlite';

/**
 * Answers one request and ends. It runs as a process of its own: whoever waits for it can end it, also in the middle
 * of a database query, which would go on in a thread.
 */

const reads = {
  exploreConnectorDir,
  grepConnectorFiles,
  readConnectorFileSlice,
  inspectSqliteDatabase,
  querySqliteReadOnly,
};
export type LocalReads = typeof reads;

/** Should the program be killed while it waits, nobody else ends this process. */
const LAST_RESORT_MS = 20_000;
new Worker(`setTimeout(() => process.kill(process.pid, 'SIGKILL'), ${LAST_RESORT_MS})`, { eval: true }).unref();

const { name, args } = JSON.parse(await text(process.stdin)) as { name: keyof LocalReads; args: never[] };
const read = reads[name] as (...args: never[]) => object;
let reply: object;
try {
  reply = { answer: read(...args) };
} catch (error) {
  const { message, code, syscall } = error as NodeJS.ErrnoException;
  reply = { failure: { message, code, syscall } };
}
process.stdout.write(JSON.stringify(reply));
