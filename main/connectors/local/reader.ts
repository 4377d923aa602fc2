import { callProcess } from '../../programs';
import { remoteOf } from '../../remote';
import type { LocalReads } from './local-reader.worker';

const GREP_LIMIT_MS = 10_000;

/** Reads local folders and databases, each time in a new process that is ended when it takes too long. */
export const localReads = remoteOf<LocalReads>((name, args) => {
  const limitMs = name === 'grepConnectorFiles' ? GREP_LIMIT_MS : undefined;
  return callProcess('local-reader', { name, args }, { source: '本地知识库', limitMs });
});
