import tls from 'node:tls';
import { offer } from './remote';

const functions = {
  /** Who signs certificates, as far as Node and the system know. Undefined before Node 22.15. */
  readIssuers(): string[] | undefined {
    const { getCACertificates: read } = tls as { getCACertificates?(of: 'default' | 'system'): string[] };
    return read && [...read('default'), ...read('system')];
  },
};
/** On some Macs this takes a minute, so it has a thread of its own. */
export type Issuers = typeof functions;

offer(functions);
