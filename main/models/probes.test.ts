/*
 * Checks how connections and profiles are tested and how models are listed, by running the real
 * managers against local HTTP servers. A test queues answers in server.script, which are used up
 * in order before server.fallback or the usual answer applies, then compares both the result and
 * the requests that arrived. Counting the requests matters as much as the result: it shows that a
 * key was not sent, or that a refused request was repeated once. The last two tests call the pure
 * helpers of the probes directly.
 */
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import { scriptedGround } from '../../tests/scripted-ground';
import { StubModelServer } from '../../tests/stub-model-server';
import { temporaryFolder } from '../../tests/temporary-folder';
import { registerSettingsIpcHandlers } from '../settings';
import { startModels } from '.';
import { buildModelsEndpointUrl, chatUrl, extractModelIdsFromResponse } from './probes';

let server: StubModelServer;
let models: ReturnType<typeof startModels>;
beforeEach(async () => {
  server = await StubModelServer.start();
  models = startModels(scriptedGround(temporaryFolder(), () => null));
});
afterEach(() => server.close());

/**
 * Stands for a form that is not saved yet. It is a function because the server's address exists
 * only once beforeEach has run; the tables of test.each are built earlier, so they hold just the
 * changes.
 */
const form = (changes: object = {}) => ({
  protocol: 'openai' as const,
  baseUrl: server.baseUrl,
  apiKey: 'key',
  model: 'm',
  ...changes,
});

test('lists models and tests a connection that is not saved yet', async () => {
  for (const protocol of ['openai', 'gemini', 'anthropic'] as const) {
    const message = '已获取 2 个模型';
    expect(await models.connections.fetchModels(form({ protocol }))).toEqual({ models: server.models, message });
    const result = await models.connections.testConnection(form({ protocol }));
    // The latency differs from run to run, so the expected message is built from the result's own
    // number.
    expect(result).toMatchObject({ ok: true, model: 'm', message: `连接成功（m · ${result.latencyMs}ms）` });
  }
  // The loop begins with 'openai', so the first two requests are its list and its chat. The last
  // request of the loop belongs to 'anthropic' and is checked below.
  const [list, chat] = server.requests;
  expect([list?.headers.authorization, chat?.path]).toEqual(['Bearer key', '/v1/chat/completions']);
  expect(chat?.body).toEqual({
    model: 'm',
    max_tokens: 16,
    stream: false,
    messages: [{ role: 'user', content: 'Reply OK' }],
  });
  expect(server.requests.at(-1)).toMatchObject({
    path: '/v1/messages',
    headers: { 'x-api-key': 'key', 'anthropic-version': '2023-06-01' },
  });
});

test('a service with Anthropic’s protocol may take the key only as others do', async () => {
  const test = (baseUrl = server.baseUrl) =>
    models.connections.testConnection(form({ protocol: 'anthropic', baseUrl }));
  // The 401 answers the key in its own header, the 429 the repeat with a bearer token. As that
  // repeat did not succeed, the address is not remembered, and the next test starts with x-api-key
  // again.
  server.script.push({ status: 401 }, { status: 429 });
  expect(await test()).toMatchObject({ ok: false });
  expect(await test()).toMatchObject({ ok: true });
  expect(server.requests.splice(0).at(-1)!.headers).toHaveProperty('x-api-key');
  server.fallback = ({ headers }) =>
    headers.authorization === 'Bearer key' && !headers['x-api-key'] ? { text: 'OK' } : { status: 401 };
  // The first round takes two requests, the refused header and then the token. The second knows
  // the address and sends the token at once, which makes three in total.
  for (const requests of [2, 3]) {
    expect(await test()).toMatchObject({ ok: true });
    expect(server.requests).toHaveLength(requests);
  }
  server.fallback = ({ headers }) => (headers['x-api-key'] ? { text: 'OK' } : { status: 401 });
  // Needs another path, since the set of remembered addresses belongs to the module and now holds
  // the former one. The server takes x-api-key only, so this fails if the whole host were
  // remembered.
  expect(await test(`${server.origin}/another`)).toMatchObject({ ok: true });
});

test('a saved key is used for its own endpoint only', async () => {
  await models.connections.saveConnection({ ...form(), id: 'mine', name: '我的', apiKey: 'saved' });
  const saved = form({ id: 'mine', apiKey: '' });
  expect(await models.connections.testConnection(saved)).toMatchObject({ ok: true, connectionId: 'mine' });
  expect(server.chats[0]?.headers.authorization).toBe('Bearer saved');
  const moved = { ...saved, protocol: 'anthropic' as const };
  const message = '修改接口地址或协议后，请重新填写 API 密钥后再获取模型或测试连接。';
  expect(await models.connections.testConnection(moved)).toMatchObject({
    ok: false,
    errorCode: 'KEY_REENTRY_REQUIRED',
    message,
  });
  await expect(models.connections.fetchModels(moved)).rejects.toThrow(message);
  // The one request is that of the first test. Changing the protocol alone, at the same address,
  // is enough to hold the saved key back.
  expect(server.requests).toHaveLength(1);
});

const WRONG_KEY = '鉴权失败（401/403），请检查 API 密钥是否有效。';

test.each([
  [{ apiKey: ' ' }, 'KEY_REQUIRED'],
  [{ model: ' ' }, 'MODEL_REQUIRED'],
  [{ baseUrl: 'http://example.com' }, 'INVALID_BASE_URL'],
])('without a request: %o gives %s', async (changes, errorCode) => {
  expect(await models.connections.testConnection(form(changes))).toMatchObject({ ok: false, errorCode, latencyMs: 0 });
  expect(server.requests).toEqual([]);
});

// The status does not decide alone. A 403 that speaks of the balance counts as 402, a 400 about
// the key as 401, and a 200 with a refusal in its body as 403. The last answer has 600,000
// characters, above the limit of 512 × 1024 = 524,288 bytes.
test.each([
  [{ status: 401 }, 'HTTP_401', WRONG_KEY],
  [{ status: 402 }, 'HTTP_402', '账户余额不足（HTTP 402）。'],
  [{ status: 403, json: { message: 'Your balance is insufficient' } }, 'HTTP_402', '账户余额不足（HTTP 402）。'],
  [{ status: 403, json: { message: 'Model disabled.' } }, 'HTTP_403', '请求失败（HTTP 403）：Model disabled.'],
  [{ status: 500, json: 'key' }, 'HTTP_500', '请求失败（HTTP 500），请检查接口地址与模型名称。'],
  [{ json: { choices: [] } }, 'INVALID_RESPONSE', '接口未返回有效回复，请检查接口地址与模型名称。'],
  [{ json: { choices: null, base_resp: { status_msg: 'invalid token' } } }, 'HTTP_403', WRONG_KEY],
  [{ json: { code: 7, msg: '模型已下线' } }, 'HTTP_403', '请求失败（HTTP 200）：模型已下线'],
  [{ status: 400, json: [{ error: { message: 'API Key not valid.' } }] }, 'HTTP_401', WRONG_KEY],
  [{ status: 429 }, 'HTTP_429', '请求过于频繁或触发限流（HTTP 429），请稍后重试。'],
  [
    { status: 302, headers: { location: '/v1/models' } },
    'NETWORK_ERROR',
    '连接失败：连不上服务，请检查网络和接口地址（unexpected redirect）',
  ],
  [{ json: 'x'.repeat(600_000) }, 'NETWORK_ERROR', '连接失败：服务端响应体过大（超过 512 KB 上限）。'],
])('the answer %o is %s', async (answer, errorCode, message) => {
  server.script.push(answer);
  expect(await models.connections.testConnection(form())).toMatchObject({ ok: false, errorCode, message });
});

test('one time limit covers the whole answer', async () => {
  // The promise never settles, so nothing but the limit of 50 ms can end the test. In whole
  // seconds that is 0, hence the odd-looking message.
  server.script.push({ text: 'OK', hold: new Promise(() => {}) });
  const result = await models.connections.testConnection(form(), 50);
  expect(result).toMatchObject({ errorCode: 'TIMEOUT', message: '连接超时（>0s），请检查网络或接口地址。' });
});

test('a thinking model that refuses the limit of the test is asked without it', async () => {
  const message = "Unsupported parameter: 'max_tokens' is not supported with this model.";
  server.script.push({ status: 400, json: { error: { message } } });
  expect(await models.connections.testConnection(form())).toMatchObject({ ok: true });
  // Exactly two chats: the refused one with the limit of 16 and one repeat without it, which gets
  // the server's usual answer.
  expect(server.chats.map(({ body }) => body.max_tokens)).toEqual([16, undefined]);
});

test('a model that only answers in a stream passes the test', async () => {
  const message = 'parameter.enable_thinking must be set to false for non-streaming calls';
  server.script.push({ status: 400, json: { error: { message } } });
  expect(await models.connections.testConnection(form())).toMatchObject({ ok: true });
  expect(server.chats.map(({ body }) => body.stream)).toEqual([false, true]);
});

test('a profile is tested as it stands in the form', async () => {
  const { providers } = models;
  await providers.saveProfile({ providerId: 'openai', baseUrl: server.baseUrl, apiKey: 'saved' });
  expect(await providers.testConnection({ providerId: 'openai' })).toMatchObject({
    ok: true,
    providerId: 'openai',
    model: 'gpt-4o',
  });
  expect(await providers.testConnection({ providerId: 'openai', baseUrl: `${server.origin}/v2` })).toMatchObject({
    errorCode: 'KEY_REENTRY_REQUIRED',
  });
  // The server repeats the key in its error. withoutKey leaves keys of up to three letters alone,
  // so this needs 'saved' with its five; the 'key' of the form would stay readable.
  server.script.push({ status: 500, json: { error: 'saved is wrong' } });
  const message = '请求失败（HTTP 500）: {"error":"*** is wrong"}';
  expect(await providers.testConnection({ providerId: 'openai' })).toMatchObject({ errorCode: 'HTTP_500', message });
  expect(await providers.testConnection({ providerId: 'kimi' })).toMatchObject({
    message: '请先填写 Kimi / 月之暗面 的 API Key。',
  });
  expect(await providers.testConnection({ providerId: 'ollama', baseUrl: server.baseUrl })).toMatchObject({ ok: true });
  expect(server.chats.at(-1)?.headers.authorization).toBeUndefined();
});

test('a page cannot send a profile’s key elsewhere by changing the address in the settings first', async () => {
  // The settings and the models must share one ground, or a change made through one would be
  // unknown to the other. The models from beforeEach have their own, so this test starts another
  // set.
  const ground = scriptedGround(temporaryFolder(), () => null);
  const { providers } = startModels(ground);
  const updateProviders = providers.updateSettings.bind(providers);
  registerSettingsIpcHandlers(ground, { updateProviders, updateSourcesChanged() {} });
  const ask = (operation: string, sent: unknown) => ground.host.request(ground.main, `settings:${operation}`, sent);
  const moved = { baseUrl: server.baseUrl };
  await ask('saveProvider', { providerId: 'openai', apiKey: 'saved' });
  const refused = await ask('updateApp', { theme: 'dark', providerConfigs: { openai: moved } });
  await ask('testProvider', { providerId: 'openai', ...moved });
  expect(server.requests).toEqual([]);
  expect(refused).toEqual({ ok: false, error: '修改接口地址或协议后，请重新填写 API 密钥（或先清除旧密钥）。' });
  // The update is refused as a whole: the harmless change of the theme in the same request is not
  // stored either.
  expect(ground.settings.load()).toMatchObject({ theme: 'harebloom', providerConfigs: {} });

  await ask('saveProvider', { providerId: 'openai', ...moved, apiKey: 'typed' });
  // The address of openai equals the one its key was typed for, and kimi has no key that could go
  // astray, so both entries are accepted.
  const providerConfigs = { openai: { ...moved, model: 'x' }, kimi: moved };
  expect(await ask('updateApp', { providerConfigs })).toMatchObject({ ok: true, data: { providerConfigs } });
  expect(await ask('testProvider', { providerId: 'openai' })).toMatchObject({ data: { ok: true, model: 'x' } });
  expect(server.chats[0]?.headers.authorization).toBe('Bearer typed');
  // An entry without an address means the vendor's own, which the key is not for either.
  expect(await ask('updateApp', { providerConfigs: { openai: {} } })).toMatchObject({ ok: false });
});

test('an older local server lists its models in its own way', async () => {
  const baseUrl = await serve((request, response) => {
    if (request.url !== '/api/tags') response.writeHead(404);
    response.end(JSON.stringify({ models: [{ name: 'qwen' }, { model: 'llama' }] }));
  });
  const list = { protocol: 'ollama' as const, baseUrl };
  expect(await models.connections.fetchModels(list)).toEqual({
    models: ['llama', 'qwen'],
    message: '已获取 2 个本地模型',
  });
  // The server gives its list at /api/tags alone. With 'openai' that address is not tried, so the
  // 404 reaches the caller.
  await expect(models.connections.fetchModels({ ...list, protocol: 'openai', apiKeyOptional: true })).rejects.toThrow(
    'HTTP 404',
  );
});

test.each([
  [{ baseUrl: 'http://127.0.0.1:1' }, '连不上服务，请检查网络和接口地址（connect ECONNREFUSED'],
  [{ apiKey: '“sk-1”' }, 'API 密钥中混入了不能识别的字符，请重新复制。'],
  [{ apiKey: 'sk\n1' }, 'API 密钥中混入了不能识别的字符，请重新复制。'],
])('%j is told in words of the writer', async (changes, message) => {
  await expect(models.connections.fetchModels(form(changes))).rejects.toThrow(message);
});

test('a refusal in the place of a list is no empty list', async () => {
  // The handler reads this variable at each request, so changing it below changes the next answer.
  // With an empty message, the same null data counts as an empty list.
  let msg = '余额不足';
  const baseUrl = await serve((_, response) => response.end(JSON.stringify({ msg, data: null })));
  await expect(models.connections.fetchModels(form({ baseUrl }))).rejects.toThrow('账户余额不足（HTTP 402）。');
  msg = '';
  expect(await models.connections.fetchModels(form({ baseUrl }))).toMatchObject({ models: [] });
});

test('a list that says it is too long is not read', async () => {
  const baseUrl = await serve((_, response) => {
    // Announces 3072 KB but sends one byte and does not end. Reading on would wait for the rest,
    // so the refusal has to come from the header.
    response.writeHead(200, { 'content-length': 3 * 1024 * 1024 }).write('[');
  });
  await expect(models.connections.fetchModels(form({ baseUrl }))).rejects.toThrow(
    '服务端响应体过大（超过 2048 KB 上限）。',
  );
});

async function serve(listener: RequestListener): Promise<string> {
  const other = createServer(listener);
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await new Promise<void>((resolve) => other.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    // Closing alone waits for open answers, and the one with the announced length is never
    // finished.
    other.closeAllConnections();
    other.close();
  });
  return `http://127.0.0.1:${(other.address() as AddressInfo).port}`;
}

test('model ids are read from every usual form, without dangerous ones', () => {
  // The double 'a' is merged and 'x\n' is trimmed to 'x', while a leading hyphen, an empty id and
  // a line break inside one are dropped.
  const data = [{ id: 'b' }, { id: 'a' }, 'a', { id: '-rf' }, { id: '' }, null, { id: 'x\n' }, { id: 'x\ny' }];
  expect(extractModelIdsFromResponse({ data }, 'openai')).toEqual(['a', 'b', 'x']);
  expect(extractModelIdsFromResponse({ models: [{ name: 'n' }] }, 'openai')).toEqual([]);
  expect(extractModelIdsFromResponse({ models: [{ name: 'n' }] }, 'gemini')).toEqual(['n']);
  expect(extractModelIdsFromResponse(null, 'openai')).toEqual([]);
  // The padding makes the order of the texts that of the numbers. Without it 'm10' would sort
  // before 'm2', and the first 2000 would be others.
  const many = Array.from({ length: 2500 }, (_, index) => `m${String(index).padStart(4, '0')}`);
  expect(extractModelIdsFromResponse(many, 'openai')).toEqual(many.slice(0, 2000));
});

test('addresses of requests', () => {
  expect(buildModelsEndpointUrl('https://a.example/v1', 'anthropic')).toBe('https://a.example/v1/models');
  expect(buildModelsEndpointUrl('http://127.0.0.1:11434', 'ollama')).toBe('http://127.0.0.1:11434/v1/models');
  expect(chatUrl('https://a.example', 'openai')).toBe('https://a.example/chat/completions');
  expect(chatUrl('https://a.example/v1', 'anthropic')).toBe('https://a.example/v1/messages');
  expect(chatUrl('https://a.example/v1/messages', 'anthropic')).toBe('https://a.example/v1/messages');
});
