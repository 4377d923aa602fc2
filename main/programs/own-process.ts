import { tmpdir } from 'node:os';
import type { OneCall, OneReply } from '../one-call';
import { timeLimit } from '../time-limit';
import { workerFile } from '../worker';
import { streamCliProcess } from './process';

/**
 * Calls a function that `<worker>.worker.ts` offers with `answerOneCall`, in a new process. That is ended when it takes
 * too long, also in the middle of a database query, which would go on in a thread and keep the program from ending.
 * `source` says in messages what is read.
 */
export async function callProcess(
  worker: string,
  call: OneCall,
  { source, limitMs = 15_000 }: { source: string; limitMs?: number },
): Promise<unknown> {
  const limit = timeLimit(limitMs, `读取${source}超时（>${limitMs / 1000}s），已停止，请缩小范围或简化查询`);
  let printed = '';
  const { stderr } = await streamCliProcess(process.execPath, [workerFile(worker), String(process.pid)], {
    cwd: tmpdir(),
    env: process.env,
    stdinText: JSON.stringify(call),
    signal: limit,
    // `limit` ends the process before this.
    timeoutMs: 2 * limitMs,
    onStdoutChunk: (piece) => {
      printed += piece;
    },
  }).catch((error) => {
    limit.throwIfAborted();
    throw error;
  });
  if (!printed) throw new Error(`读取${source}失败：${stderr.trim().split('\n').at(-1) || '进程意外结束'}`);
  const reply = JSON.parse(printed) as OneReply;
  if ('failure' in reply) throw Object.assign(new Error(), reply.failure);
  return reply.answer;
}
