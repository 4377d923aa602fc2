/*
 * Offers the five reading functions by name to answerOneCall, and exports their type so that
 * localReads can mirror it.
 */
import { answerOneCall } from '../../one-call';
import { exploreConnectorDir, grepConnectorFiles, readConnectorFileSlice } from './files';
import { inspectSqliteDatabase, querySqliteReadOnly } from './sqlite';

const reads = {
  exploreConnectorDir,
  grepConnectorFiles,
  readConnectorFileSlice,
  inspectSqliteDatabase,
  querySqliteReadOnly,
};
export type LocalReads = typeof reads;

void answerOneCall(reads);
