import { type Remote, remoteOf } from '../../remote';
import type { ExternalReferenceReader } from './external';

export type ExternalReferences = Remote<ExternalReferenceReader>;

/**
 * An `ExternalReferenceReader` in a process of its own, a new one for each call. The database is a stranger's: what it
 * calls a table may be a query without end. One that has taken too long is not asked again.
 */
export function externalReferences(path: string, limitMs?: number): ExternalReferences {
  let failure: Error | undefined;
  return remoteOf(async (name, args) => {
    if (failure) throw failure;
    const { callProcess } = await import('../../programs');
    const options = { source: '外部参考库', limitMs };
    try {
      return await callProcess('external-reference', { name: 'read', args: [path, name, args] }, options);
    } catch (error) {
      if ((error as Error).name === 'TimeoutError') failure = error as Error;
      throw error;
    }
  });
}
