import { once } from 'node:events';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ownCertificate } from '../tests/own-certificate';
import { sendWebRequest } from './web-request';

const { signal } = new AbortController();
const { cert } = ownCertificate;

test('that no address of a host answers is told with the reason', async () => {
  const resolve = async () => [
    { address: '127.0.0.1', family: 4 },
    { address: '127.0.0.2', family: 4 },
  ];
  await expect(sendWebRequest(new URL('http://a.test:1'), { resolve, signal })).rejects.toThrow('ECONNREFUSED 127.0.0');
});

test.each<[string, string, (stop: AbortController) => Promise<string[]>, string]>([
  ['a certificate that only the system knows is trusted', 'a.test', async () => [cert], '问题'],
  ['one that it does not know either is not', 'a.test', async () => [], 'DEPTH_ZERO_SELF_SIGNED_CERT'],
  ['nor is one for another name', 'b.test', async () => [cert], 'ERR_TLS_CERT_ALTNAME_INVALID'],
  ['nor is any when it tells nothing', 'a.test', () => Promise.reject(new Error()), 'DEPTH_ZERO_SELF_SIGNED_CERT'],
  [
    'whoever stops a request does not wait for the system',
    'a.test',
    (stop) => new Promise(() => setTimeout(() => stop.abort({ code: 'stopped' }))),
    'stopped',
  ],
])('%s', async (_, host, readIssuers, outcome) => {
  const stop = new AbortController();
  const { signal } = stop;
  vi.resetModules();
  vi.doMock('./remote', () => ({ callWorker: () => ({ readIssuers: () => readIssuers(stop) }) }));
  const { sendWebRequest } = await import('./web-request');
  const server = createServer(ownCertificate, (request, response) => request.pipe(response)).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  const url = new URL(`https://${host}:${(server.address() as AddressInfo).port}`);
  const resolve = async () => [{ address: '127.0.0.1', family: 4 }];
  const answer = sendWebRequest(url, { method: 'POST', body: '问题', resolve, signal }).then(text);
  expect(await answer.catch(({ code }) => code)).toBe(outcome);
});
