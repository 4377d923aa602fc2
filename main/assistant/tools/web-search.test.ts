import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { executeBookMcpTool, type ToolExecutionContext } from '.';
import { getPublicText } from './public-text';
import { WebSearch } from './web-search';

vi.mock('node:dns/promises', async (original) => {
  const dns = await original<typeof import('node:dns/promises')>();
  const lookup = async (host: string, options: { all: true }) =>
    host === 'proxied.example' ? [{ address: '198.18.0.7', family: 4 }] : dns.lookup(host, options);
  return { ...dns, lookup };
});

/** A search engine on this computer, where the program itself refuses to go. */
async function engine(answer: RequestListener, isRefusedHost = (_host: string) => false) {
  const server = createServer(answer);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
  });
  const address = `http://localhost:${(server.address() as AddressInfo).port}/search`;
  return new WebSearch(address, (url, limits) => getPublicText(url, limits, isRefusedHost));
}

test('the answer of a search engine becomes plain results', async () => {
  const asked: unknown[] = [];
  const item = (title: string) => `<item><title>${title}</title><link>https://a.cn/?b&amp;c</link></item>`;
  const search = await engine(({ url, headers }, response) => {
    asked.push(url, headers.cookie);
    if (url?.startsWith('/search')) return response.writeHead(302, { location: '/there' }).end();
    response.end(
      `<rss><title>x</title>${item('<![CDATA[<雨>]]>')}${item('a&amp;lt;b')}${item('').repeat(8)}<item><title>`,
    );
  });
  const { results } = await search.search('夜 雨&q=书');
  expect(asked).toEqual(['/search?format=rss&q=%E5%A4%9C%20%E9%9B%A8%26q%3D%E4%B9%A6', undefined, '/there', undefined]);
  expect(results).toHaveLength(6);
  expect(results.slice(0, 2)).toEqual([
    { title: '<雨>', link: 'https://a.cn/?b&c', description: '' },
    { title: 'a<b', link: 'https://a.cn/?b&c', description: '' },
  ]);
});

test('a search that leads into this computer or its network is refused', async () => {
  const search = await engine(
    (_, response) => response.writeHead(302, { location: 'http://127.0.0.1/' }).end(),
    (host) => host === '127.0.0.1',
  );
  // The name resolves to the refused address before any redirect does.
  await expect(search.search('雨')).rejects.toThrow('拒绝访问本机或内网地址: localhost');
  await expect(new WebSearch('http://192.168.0.1/').search('雨')).rejects.toThrow('拒绝访问');
  const redirecting = await engine(
    (_, response) => response.writeHead(302, { location: 'http://10.0.0.1/' }).end(),
    (host) => host === '10.0.0.1',
  );
  await expect(redirecting.search('雨')).rejects.toThrow('拒绝访问本机或内网地址: 10.0.0.1');
});

test('a search goes out where a proxy stands in for every host', async () => {
  const search = new WebSearch('http://proxied.example/').search('雨', AbortSignal.timeout(100));
  // Nobody answers there, unless this computer has such a proxy.
  expect(JSON.stringify(await search.catch(String))).not.toContain('拒绝访问');
});

test('a search ends when it fails, grows too long or the turn is stopped', async () => {
  const failing = await engine((_, response) => response.writeHead(503).end());
  expect(await failing.search('雨')).toEqual({ enabled: true, results: [], message: '联网搜索请求返回 HTTP 503' });

  let written = 0;
  const endless = await engine((_, response) => {
    const write = () => {
      written += 65_536;
      response.write('<item>'.repeat(10_923), (error) => error || response.destroyed || write());
    };
    write();
  });
  await expect(endless.search('雨')).rejects.toThrow('联网搜索响应体积过大');
  expect(written).toBeLessThan(20_000_000);

  const silent = await engine(() => stop.abort(new Error('停')));
  const stop = new AbortController();
  const given: Partial<ToolExecutionContext> = { webSearch: silent, isWebSearchEnabled: () => true };
  const context = given as ToolExecutionContext;
  await expect(executeBookMcpTool(context, 'web_search', { query: '雨' }, stop.signal)).rejects.toThrow('停');
  const off = { ...context, isWebSearchEnabled: () => false };
  expect(await executeBookMcpTool(off, 'web_search', {})).toMatchObject({ enabled: false });
});
