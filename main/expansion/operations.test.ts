import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CliInstance } from '#shared/records/agents';
import { type ExpansionChunk, TECHNIQUE_CARD_TYPE } from '#shared/records/expansion';
import type { BuiltinEngineTarget, ExpansionPrefs } from '#shared/records/settings';
import type { ScriptedWindow } from '../../host/scripted';
import { scriptedGround } from '../../tests/scripted-ground';
import { StubModelServer } from '../../tests/stub-model-server';
import { temporaryFolder } from '../../tests/temporary-folder';
import { type CliDriver, HarnessRegistry } from '../agents';
import { startModels } from '../models';
import { startExpansion } from '.';

let vault: string;
let ground: ReturnType<typeof scriptedGround>;
let server: StubModelServer;
let expansion: ReturnType<typeof startExpansion>;
/** Shows the board of the book. */
let board: ScriptedWindow;
const readDoc = vi.fn(async (id: string) => ({ docKind: id, title: id, mountName: '库', content: '文' }));
const runExpansion = vi.fn<CliDriver['runExpansion']>();

beforeEach(async () => {
  vi.clearAllMocks();
  vault = temporaryFolder();
  mkdirSync(join(vault, '甲/正文'), { recursive: true });
  ground = scriptedGround(join(vault, '.data'), () => vault);
  server = await StubModelServer.start();
  const { connections } = startModels(ground);
  const clis = {
    getInstance: (id: string) => ({ id, name: id, available: id !== 'codex' }) as CliInstance,
    getDriverForInstance: () => ({ runExpansion }) as unknown as CliDriver,
  };
  const harnesses = new HarnessRegistry(ground.userData);
  expansion = startExpansion(ground, { connections, clis, harnesses, knowledge: { readDoc }, timeoutMs: 2000 });
  const endpoint = {
    id: 'stub',
    name: '我的',
    protocol: 'openai',
    baseUrl: server.baseUrl,
    apiKey: 'key',
    defaultModel: 'm',
  } as const;
  await connections.saveConnection({ ...endpoint, applyTo: 'expansion' });
  ground.windows.openBoardPopoutWindow({ workspaceRoot: vault, bookId: '甲', bookRoot: join(vault, '甲') });
  board = ground.host.opened.at(-1)!;
});
afterEach(() => server.close());

const refused = (code: string, error?: string) => expect.objectContaining({ ok: false, code, ...(error && { error }) });
const ask = (window: ScriptedWindow, channel: string, sent?: unknown) => ground.host.request(window, channel, sent);
const generate = (window: ScriptedWindow, request: object = {}) =>
  ask(window, 'expansion:generate', {
    requestId: 'a',
    chapterText: '夜深了，四下无人。((写雨))天亮了。',
    from: 9,
    to: 15,
    ...request,
  });
const useTarget = (target: Partial<BuiltinEngineTarget>) =>
  ground.settings.setChannelTarget('expansion', {
    kind: 'builtin-engine',
    connectionId: 'stub',
    modelId: 'm',
    ...target,
  });

test('the text arrives piece by piece at the window that asked, and ends trimmed', async () => {
  server.script.push({ thinking: '想', text: ['夜深了，四下无人。大雨\r\n', '倾\0盆。 '] });
  const text = '大雨\n倾盆。';
  expect(await generate(board)).toEqual({ ok: true, data: { requestId: 'a', text, model: 'm', provider: 'stub' } });
  expect(board.sent.map(({ payload }) => payload)).toEqual([
    { requestId: 'a', chunk: '夜深了，四下无人。大雨\r\n', accumulated: '夜深了，四下无人。大雨\r\n' },
    { requestId: 'a', chunk: '倾\0盆。 ', accumulated: '夜深了，四下无人。大雨\r\n倾\0盆。 ' },
    { requestId: 'a', chunk: '', accumulated: text, done: true },
  ]);
  expect(ground.main.sent).toEqual([]);
  const { max_tokens, messages } = server.chats[0]!.body;
  expect(max_tokens).toBe(900);
  expect(JSON.parse(messages[1].content)).toMatchObject({
    task: '(写雨)',
    chapter: { before: '夜深了，四下无人。', after: '天亮了。' },
  });
});

test('a passage has no blank lines where the chapter has none, also while it grows', async () => {
  const chapterText = '　　夜深了。\n　　四下无人。\n　　((写雨))\n　　天亮了。';
  server.script.push({ text: ['大雨倾盆。\n\n他', '没有回头。'] });
  const from = chapterText.indexOf('((');
  const text = '大雨倾盆。\n　　他没有回头。';
  expect(await generate(board, { chapterText, from, to: from + 6 })).toMatchObject({ ok: true, data: { text } });
  const shown = board.sent.map(({ payload }) => (payload as ExpansionChunk).accumulated);
  expect(shown).toEqual(['大雨倾盆。\n　　他', text, text]);
});

test('a slow model may take its time while it thinks or writes', async () => {
  server.script.push({ thinking: ['让', '我', '想'], text: ['大', '雨'], delay: 600 });
  expect(await generate(board)).toMatchObject({ ok: true, data: { text: '大雨' } });
});

test('a server on the computer of the writer may first load its model', async () => {
  server.script.push({ text: '大雨', delay: 2200 });
  expect(await generate(board)).toMatchObject({ ok: true, data: { text: '大雨' } });
});

test('a tool that writes without pause is told in few events', async () => {
  ground.settings.setChannelTarget('expansion', { kind: 'external-cli', cliInstanceId: 'claude', modelId: 'm' });
  runExpansion.mockImplementationOnce(async ({ onChunk }) => {
    for (let piece = 0; piece < 1000; piece += 1) onChunk('雨');
    return { text: '', provider: 'claude' };
  });
  await generate(board);
  const chunks = board.sent.map(({ payload }) => (payload as ExpansionChunk).chunk);
  expect(chunks.join('')).toBe('雨'.repeat(1000));
  expect(chunks.length).toBeLessThan(20);
});

test('a passage can be stopped or replaced by its own window only, or by the main one', async () => {
  const hold = new Promise(() => {});
  server.script.push({ text: '一', hold }, { text: '二', hold });
  const first = generate(board);
  await vi.waitUntil(() => server.chats.length === 1);
  expect(await generate(ground.main)).toEqual(refused('FORBIDDEN_WINDOW'));
  const second = generate(board);
  expect(await first).toEqual(refused('CANCELLED', '扩写请求已取消'));
  await vi.waitUntil(() => server.chats.length === 2 && server.chats[0]?.aborted);
  expect(await ask(ground.main, 'expansion:cancel', ' a ')).toEqual({ ok: true, data: { cancelled: true } });
  expect(await second).toEqual(refused('CANCELLED'));
  expect(await ask(ground.main, 'expansion:cancel', 'a')).toEqual({ ok: true, data: { cancelled: false } });

  server.script.push({ text: '三', hold });
  const third = generate(ground.main);
  expect(await ask(board, 'expansion:cancel', 'a')).toEqual(refused('FORBIDDEN_WINDOW'));
  await expansion.stop?.();
  expect(await third).toEqual(refused('CANCELLED'));
  expect(await generate(ground.main, { requestId: ' ' })).toEqual(refused('INVALID_REQUEST'));

  server.script.splice(0, Infinity, { text: '四', hold });
  const fourth = generate(board);
  await vi.waitUntil(() => board.sent.some(({ payload }) => (payload as ExpansionChunk).chunk === '四'));
  board.destroy();
  expect(await fourth).toEqual(refused('CANCELLED'));
});

test.each([
  [{ status: 401 }, 'EXPAND_AUTH', '我的 鉴权失败（401/403），请检查 API Key 是否有效。'],
  [{ status: 402 }, 'EXPAND_BILLING', '我的 账户余额不足（HTTP 402）。'],
  [{ status: 429 }, 'EXPAND_RATE_LIMIT', '我的 请求过于频繁或触发限流（HTTP 429），请稍后重试。'],
  [{ status: 500, json: { error: { message: '坏了' } } }, 'EXPAND_NETWORK', '我的 扩写失败：HTTP 500: 坏了'],
  [{ json: { msg: '额度用完' } }, 'EXPAND_NETWORK', '我的 扩写失败：额度用完'],
  [{ text: '半', cut: true }, 'EXPAND_NETWORK', '我的 扩写失败：回复在写完前中断了，请重试。'],
  [
    { text: ' 夜深了，四下无人。夜深了，四下无人。' },
    'EXPAND_EMPTY_RESPONSE',
    '扩写未返回有效正文（或仅返回重复上下文），请重试。',
  ],
  [{ text: '慢', hold: new Promise(() => {}) }, 'EXPAND_TIMEOUT', '扩写请求超时，请检查网络后重试。'],
])('the answer %o is %s', async (answer, code, message) => {
  server.script.push(answer);
  expect(await generate(ground.main)).toEqual(refused(code, message));
});

test('a server that says very much about its failure does not stop the program', async () => {
  server.script.push({ status: 500, json: { error: { message: 'invalid '.repeat(200_000) } } });
  expect(await generate(ground.main)).toEqual(refused('EXPAND_NETWORK'));
});

test('without a usable connection nobody is asked', async () => {
  useTarget({ connectionId: 'gone' });
  expect(await generate(ground.main)).toEqual(refused('EXPAND_NOT_CONFIGURED'));
  expect(server.requests).toEqual([]);
});

test.each([
  [{}, 1800, undefined],
  [{ reasoningEffort: 'off' }, 1800, 'none'],
  [{ reasoningEffort: 'high' }, 4096, 'high'],
] as const)('with the effort %o a long passage may take %i tokens', async (target, max_tokens, reasoning_effort) => {
  useTarget(target);
  await generate(ground.main, { targetLength: 'long' });
  const { body } = server.chats[0]!;
  expect([body.max_tokens, body.reasoning_effort]).toEqual([max_tokens, reasoning_effort]);
});

test('a model that thinks unasked gets room for the text too, the next time from the start', async () => {
  server.fallback = ({ body }) =>
    body.max_tokens < 4096 ? { thinking: '想', text: '大雨倾', tooLong: true } : { thinking: '想', text: '大雨倾盆。' };
  for (const asked of [2, 3]) {
    expect(await generate(ground.main)).toMatchObject({ ok: true, data: { text: '大雨倾盆。' } });
    expect(server.chats).toHaveLength(asked);
  }
  server.fallback = () => ({ text: '雨'.repeat(900), tooLong: true });
  useTarget({ modelId: 'verbose' });
  expect(await generate(ground.main)).toMatchObject({ ok: true, data: { text: '雨'.repeat(900) } });
  expect(server.chats).toHaveLength(4);
  for (const thoughts of [{ thinking: '想' }, { text: 'Okay, let me see. '.repeat(1000) }]) {
    server.fallback = () => ({ ...thoughts, tooLong: true });
    expect(await generate(ground.main)).toEqual(refused('EXPAND_EMPTY_RESPONSE', expect.stringContaining('思考强度')));
  }
});

test('thoughts that only their end shows as such are no part of the passage', async () => {
  server.fallback = () => ({ text: ['让我想', '想。\n</think>\n\n大雨', '倾盆。'] });
  expect(await generate(board)).toMatchObject({ ok: true, data: { text: '大雨倾盆。' } });
  expect(board.sent.at(-2)!.payload).toMatchObject({ accumulated: '大雨倾盆。' });
  await generate(board);
  const ended = server.fallback;
  server.fallback = (request) =>
    request.body.max_tokens < 4096 ? { text: 'Okay, let me see. '.repeat(200), tooLong: true } : ended(request);
  useTarget({ modelId: 'english' });
  expect(await generate(board)).toMatchObject({ ok: true, data: { text: '大雨倾盆。' } });
  expect(server.chats.map(({ body }) => body.max_tokens)).toEqual([900, 8192, 900, 8192]);
});

test('the model is told of the saved style and of real technique cards only', async () => {
  ground.settings.update({ expansionPrefs: { stylePrompt: '冷峻' } as ExpansionPrefs });
  const told = async (request: object) => {
    await generate(board, request);
    return JSON.parse(server.chats.at(-1)!.body.messages[1].content);
  };
  expect(await told({})).toMatchObject({ styleRequirement: '冷峻' });
  expect(await told({ stylePrompt: ' ' })).not.toHaveProperty('styleRequirement');
  const material = { type: '角色', title: '林海', text: '剑客' };
  const { materials } = await told({
    materials: [material, { ...material, type: TECHNIQUE_CARD_TYPE }],
    kbCardDocIds: [' note', 'note', 7, 'x'.repeat(129), 'book', 'third', 'fourth'],
  });
  expect(materials).toEqual([material, { type: TECHNIQUE_CARD_TYPE, title: 'note (库)', text: '文' }]);
  expect(readDoc.mock.calls).toEqual(['note', 'book', 'third'].map((id) => [id, join(vault, '甲')]));
});

test('an agent tool writes in a folder of its own, which is gone afterwards', async () => {
  ground.settings.setChannelTarget('expansion', { kind: 'external-cli', cliInstanceId: 'agy', modelId: 'x' });
  const scratch = join(ground.userData, 'expansion-scratch');
  mkdirSync(join(scratch, 'req-of-a-killed-program'), { recursive: true });
  runExpansion.mockImplementationOnce(async ({ scratchCwd, onChunk }) => {
    expect([existsSync(scratchCwd), scratchCwd.startsWith(join(scratch, 'req-'))]).toEqual([true, true]);
    onChunk('大雨');
    return { text: '', model: 'x', provider: 'agy' };
  });
  expect(await generate(ground.main)).toMatchObject({ ok: true, data: { text: '大雨', model: 'x', provider: 'agy' } });
  runExpansion.mockRejectedValueOnce(new Error('请先登录'));
  expect(await generate(ground.main)).toEqual(refused('EXPAND_NETWORK', '请先登录'));
  expect(readdirSync(scratch)).toEqual([]);

  // OpenCode gets the writer's own connection, and its key only through the environment.
  ground.settings.setChannelTarget('expansion', {
    kind: 'external-cli',
    cliInstanceId: 'opencode-system',
    modelId: 'x',
  });
  runExpansion.mockImplementationOnce(async ({ opencodeEnvVars = {}, scratchCwd }) => {
    expect(opencodeEnvVars).toMatchObject({
      QUILVANE_PROVIDER_KEY: 'key',
      HOME: join(scratchCwd, 'opencode-sandbox/home'),
    });
    expect(readFileSync(opencodeEnvVars.OPENCODE_CONFIG!, 'utf8')).toContain(server.baseUrl);
    return { text: '雨', provider: '' };
  });
  expect(await generate(ground.main)).toMatchObject({ ok: true, data: { text: '雨', provider: 'opencode-system' } });
  ground.settings.setChannelTarget('expansion', { kind: 'external-cli', cliInstanceId: 'codex', modelId: 'x' });
  expect(await generate(ground.main)).toEqual(refused('EXPAND_NOT_CONFIGURED'));
});
