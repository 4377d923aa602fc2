import { text } from 'node:stream/consumers';
import { Worker } from 'node:worker_threads';

/** What a process gets that answers a single call, and what it prints. */
export interface OneCall {
  name: string;
  args: unknown[];
}
export type OneReply = { answer: unknown } | { failure: { message: string; code?: unknown; syscall?: unknown } };

/** Should the program be killed while it waits, nobody else ends this process. */
const LAST_RESORT_MS = 20_000;

/** The other side of `callProcess`: answers one call with one of these functions, which may run for ever. */
export async function answerOneCall(functions: Record<string, (...args: never[]) => unknown>): Promise<void> {
  new Worker(`setTimeout(() => process.kill(process.pid, 'SIGKILL'), ${LAST_RESORT_MS})`, { eval: true }).unref();
  const { name, args } = JSON.parse(await text(process.stdin)) as OneCall;
  let reply: OneReply;
  try {
    reply = { answer: functions[name]!(...(args as never[])) };
  } catch (error) {
    const { message, code, syscall } = error as NodeJS.ErrnoException;
    reply = { failure: { message, code, syscall } };
  }
  process.stdout.write(JSON.stringify(reply));
}
