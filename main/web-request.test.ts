import { once } from 'node:events';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import { sendWebRequest } from './web-request';

const { signal } = new AbortController();

test('that no address of a host answers is told with the reason', async () => {
  const resolve = async () => [
    { address: '127.0.0.1', family: 4 },
    { address: '127.0.0.2', family: 4 },
  ];
  await expect(sendWebRequest(new URL('http://a.test:1'), { resolve, signal })).rejects.toThrow('ECONNREFUSED 127.0.0');
});

const pem = (kind: string, content: string) => `-----BEGIN ${kind}-----\n${content}\n-----END ${kind}-----`;
/** Signed by itself, for a.test, and valid for all time. */
const cert = pem(
  'CERTIFICATE',
  'MIIBJzCBzaADAgECAhRmLv1WjOodQtX1bGlC8wKko0ojYzAKBggqhkjOPQQDAjAAMCAXDTAwMDEwMTAwMDAwMFoYDzk5OTkxMjMxMjM1OTU5WjAAMFkwEwYHKoZIzj0CAQYIKoZIzj0DAQcDQgAEK3Lnjna87icAOXdrFdYTtNsMRs/j2xCz1Q53kDkCoyfOiBpgcnOqQXCa8Dd91bx+tpXT7Qa38DrDuJus+5LGOqMjMCEwEQYDVR0RBAowCIIGYS50ZXN0MAwGA1UdEwQFMAMBAf8wCgYIKoZIzj0EAwIDSQAwRgIhAKlqKuJOrXlhj4NtzuSjy5aOqbXDoWWnFuwi7Y4M2evHAiEAuEfrUXa321Y36iQyilUP9NkDOZhdeUC+VZjCph4d454=',
);
const key = pem(
  'PRIVATE KEY',
  'MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQg0Ry8YraVp57FQMZN0ABXMlIqODjra3l+noo8kzX5ynKhRANCAAQrcueOdrzuJwA5d2sV1hO02wxGz+PbELPVDneQOQKjJ86IGmByc6pBcJrwN33VvH62ldPtBrfwOsO4m6z7ksY6',
);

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
  const server = createServer({ key, cert }, (request, response) => request.pipe(response)).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  const url = new URL(`https://${host}:${(server.address() as AddressInfo).port}`);
  const resolve = async () => [{ address: '127.0.0.1', family: 4 }];
  const answer = sendWebRequest(url, { method: 'POST', body: '问题', resolve, signal }).then(text);
  expect(await answer.catch(({ code }) => code)).toBe(outcome);
});
