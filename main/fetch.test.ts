import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { gzipSync } from 'node:zlib';
import { expect, onTestFinished, test } from 'vitest';
import { fetchWithoutRedirect } from './fetch';

async function serve(answer: RequestListener): Promise<string> {
  const server = createServer(answer).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test('an answer that stalls ends with its signal, also after garbage was collected', async () => {
  setFlagsFromString('--expose-gc');
  const collectGarbage = runInNewContext('gc') as () => void;
  const address = await serve((_, response) => response.writeHead(200).write('慢'));
  for (let round = 0; round < 4; round++) {
    const stop = new AbortController();
    const read = async () => (await fetchWithoutRedirect(address, { signal: stop.signal })).text();
    const answer = read().catch(() => 'ended');
    for (let i = 0; i < 10; i++) {
      await setTimeout(10);
      collectGarbage();
    }
    stop.abort();
    expect(await answer).toBe('ended');
  }
});

test('a request says whose it is, unless the caller does', async () => {
  const address = await serve((request, response) => response.end(request.headers['user-agent']));
  const told = async (init?: RequestInit) => (await fetchWithoutRedirect(address, init)).text();
  expect([await told(), await told({ headers: { 'User-Agent': 'x' } })]).toEqual(['Quilvane', 'x']);
});

test('an answer that is compressed unasked can be read, and so can one that only says so', async () => {
  for (const content of [gzipSync('钟楼'), '钟楼']) {
    const address = await serve((_, response) => response.writeHead(200, { 'content-encoding': 'GZIP' }).end(content));
    expect(await (await fetchWithoutRedirect(address)).text()).toBe('钟楼');
  }
});

test('a redirect is refused', async () => {
  const address = await serve((_, response) =>
    response.writeHead(307, { location: 'http://example.com' }).end('there'),
  );
  await expect(fetchWithoutRedirect(address)).rejects.toThrow('fetch failed');
});

test('who asks a plain server by https reads that', async () => {
  const address = await serve((_, response) => response.end());
  const asked = fetchWithoutRedirect(address.replace('http', 'https'));
  await expect(asked).rejects.toMatchObject({ cause: { message: '这个端口不支持 https，本地服务请改用 http' } });
});

test('an answer without end is given up, and its server is told', async () => {
  let hasLeft = false;
  const address = await serve((_, response) => {
    const more = () => {
      while (response.write(Buffer.alloc(2 ** 20)));
    };
    response.on('drain', more).on('close', () => (hasLeft = true));
    more();
  });
  await expect(fetchWithoutRedirect(address).then((answer) => answer.text())).rejects.toThrow('内容过长');
  await expect.poll(() => hasLeft).toBe(true);
});
