import { text } from 'node:stream/consumers';
import { Worker } from 'node:worker_threads';
import { callByName } from './remote';

/** What a process gets that answers a single call, and what it prints. */
export interface OneCall {
  name: string;
  args: unknown[];
}
export type OneReply = { answer: unknown } | { failure: { message: string; code?: unknown; syscall?: unknown } };

/** A few values of a database can take all the memory that the computer has. */
const MAX_MEMORY_BYTES = 2 ** 30;

/**
 * Ends this process when the program that waits for it has gone, or should have ended it long ago, and when it takes too
 * much memory.
 */
const WATCHDOG = `
  const program = require('node:worker_threads').workerData;
  const end = () => process.kill(process.pid, 'SIGKILL');
  let looks = 0;
  setInterval(() => {
    looks += 1;
    if (process.ppid !== program || looks > 200) end();
    if (process.memoryUsage.rss() < ${MAX_MEMORY_BYTES}) return;
    try {
      require('node:fs').writeSync(2, '占用内存过多，已停止');
    } finally {
      end();
    }
  }, 100);`;

/**
 * The other side of `callProcess`: answers one call with one of these functions, which may run for ever. The argument of
 * the process is the id of the one that waits.
 */
export async function answerOneCall(functions: object): Promise<void> {
  new Worker(WATCHDOG, { eval: true, workerData: Number(process.argv[2]) }).unref();
  const { name, args } = JSON.parse(await text(process.stdin)) as OneCall;
  let reply: OneReply;
  try {
    // JSON has no undefined: an argument that was left out arrives as null.
    const given = args.map((arg) => arg ?? undefined);
    reply = { answer: callByName(functions, name, given) };
  } catch (error) {
    const { message, code, syscall } = error as NodeJS.ErrnoException;
    reply = { failure: { message, code, syscall } };
  }
  process.stdout.write(JSON.stringify(reply));
}
