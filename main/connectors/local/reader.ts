import { tmpdir } from 'node:os';
import { streamCliProcess } from '../../agents';
import type { Remote } from '../../remote';
import { timeLimit } from '../../time-limit';
import { workerFile } from '../../worker';
import type { LocalReads } from './local-reader.worker';

const LIMIT_MS = 15_000;
const GREP_LIMIT_MS = 10_000;

/** Reads local folders and databases, each time in a new process that is ended when it takes too long. */
export const localReads: Remote<LocalReads> = {
  exploreConnectorDir: (...args) => readLocally('exploreConnectorDir', args),
  grepConnectorFiles: (...args) => readLocally('grepConnectorFiles', args, GREP_LIMIT_MS),
  readConnectorFileSlice: (...args) => readLocally('readConnectorFileSlice', args),
  inspectSqliteDatabase: (...args) => readLocally('inspectSqliteDatabase', args),
  querySqliteReadOnly: (...args) => readLocally('querySqliteReadOnly', args),
};

async function readLocally<Answer>(name: keyof LocalReads, args: unknown[], limitMs = LIMIT_MS): Promise<Answer> {
  const limit = timeLimit(limitMs, `读取本地知识库超时（>${limitMs / 1000}s），已停止，请缩小范围或简化查询`);
  let printed = '';
  const { stderr } = await streamCliProcess(process.execPath, [workerFile('local-reader')], {
    cwd: tmpdir(),
    env: process.env,
    stdinText: JSON.stringify({ name, args }),
    signal: limit,
    // The limit ends it earlier.
    timeoutMs: 2 * limitMs,
    onStdoutChunk: (piece) => {
      printed += piece;
    },
  }).catch((error) => {
    limit.throwIfAborted();
    throw error;
  });
  if (!printed) throw new Error(`读取本地知识库失败：${stderr.trim().split('\n').at(-1) || '进程意外结束'}`);
  const reply = JSON.parse(printed) as { answer: Answer } | { failure: object };
  if ('failure' in reply) throw Object.assign(new Error(), reply.failure);
  return reply.answer;
}
