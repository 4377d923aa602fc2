import { lookup } from 'node:dns/promises';
import { get } from 'node:https';
import type { Network } from './transfer';

/** The real network. */
export const internet: Network = {
  resolve: (host) => lookup(host, { all: true, verbatim: true }),
  get: (url, { headers, signal, addresses }) =>
    new Promise((resolve, reject) => {
      const [first] = addresses;
      const request = get(url, {
        headers,
        signal,
        agent: false,
        lookup: (_host, options, done) =>
          options.all ? done(null, addresses) : done(null, first!.address, first!.family),
      });
      request.on('error', reject);
      request.on('response', (answer) => {
        // Whoever stops reading early does not wait for an error.
        answer.on('error', () => {});
        resolve({
          status: answer.statusCode ?? 0,
          headers: answer.headers,
          body: answer,
          discard: () => answer.destroy(),
        });
      });
    }),
};
