import { callProcess } from '../../programs';
import type { Remote } from '../../remote';
import type { LocalReads } from './local-reader.worker';

const GREP_LIMIT_MS = 10_000;

/** Reads local folders and databases, each time in a new process that is ended when it takes too long. */
export const localReads: Remote<LocalReads> = {
  exploreConnectorDir: (...args) => readLocally('exploreConnectorDir', args),
  grepConnectorFiles: (...args) => readLocally('grepConnectorFiles', args, GREP_LIMIT_MS),
  readConnectorFileSlice: (...args) => readLocally('readConnectorFileSlice', args),
  inspectSqliteDatabase: (...args) => readLocally('inspectSqliteDatabase', args),
  querySqliteReadOnly: (...args) => readLocally('querySqliteReadOnly', args),
};

const readLocally = <Answer>(name: keyof LocalReads, args: unknown[], limitMs?: number) =>
  callProcess('local-reader', { name, args }, { source: '本地知识库', limitMs }) as Promise<Answer>;
