import type { ReferenceHit, ReferenceRange, ReferenceWork } from '#shared/records/reference';
import type { ReferenceCard } from '../stores';
import type { ExternalReferenceReader } from './external';

type Asked = 'listWorks' | 'search' | 'getCard' | 'readRange';
type Args<Name extends Asked> = Parameters<ExternalReferenceReader[Name]>;

/**
 * `ExternalReferenceReader` in a process of its own. The database is a stranger's: what it calls a table may be a query
 * without end. One that has taken too long is not asked again.
 */
export class ExternalReferences {
  #failure: Error | undefined;

  constructor(
    private readonly path: string,
    private readonly limitMs?: number,
  ) {}

  /** Rejects when this is no database of works. */
  check = () => this.#ask('check', []) as Promise<void>;
  listWorks = () => this.#ask('listWorks', []) as Promise<ReferenceWork[]>;
  search = (...args: Args<'search'>) => this.#ask('search', args) as Promise<ReferenceHit[]>;
  getCard = (...args: Args<'getCard'>) => this.#ask('getCard', args) as Promise<ReferenceCard | null>;
  readRange = (...args: Args<'readRange'>) => this.#ask('readRange', args) as Promise<ReferenceRange>;

  async #ask(name: Asked | 'check', args: unknown[]): Promise<unknown> {
    if (this.#failure) throw this.#failure;
    const { callProcess } = await import('../../programs');
    const options = { source: '外部参考库', limitMs: this.limitMs };
    try {
      return await callProcess('external-reference', { name, args: [this.path, ...args] }, options);
    } catch (error) {
      if ((error as Error).name === 'TimeoutError') this.#failure = error as Error;
      throw error;
    }
  }
}
