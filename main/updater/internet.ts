/*
 * Implements the network interface of the transfer code with the system's name lookup and real web
 * requests.
 */
import { lookup } from 'node:dns/promises';
import { sendWebRequest } from '../web-request';
import type { Network } from './transfer';

/** The real network. */
export const internet: Network = {
  resolve: (host) => lookup(host, { all: true, verbatim: true }),
  async get(url, { headers, signal, addresses }) {
    // The resolver passed on answers with the caller's addresses and looks nothing up itself.
    const answer = await sendWebRequest(new URL(url), { headers, signal, resolve: async () => addresses });
    return {
      status: answer.statusCode ?? 0,
      headers: answer.headers,
      body: answer,
      discard: () => answer.destroy(),
    };
  },
};
