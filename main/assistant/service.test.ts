import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { IpcResult } from '#shared/ipc';
import type { AssistantEvent, AssistantSendPayload, BookRuntimeState } from '#shared/records/assistant';
import type { ScriptedHost, ScriptedWindow } from '../../host/scripted';
import { scriptedGround } from '../../tests/scripted-ground';
import { StubModelServer } from '../../tests/stub-model-server';
import { temporaryFolder } from '../../tests/temporary-folder';
import { CliRegistry, HarnessRegistry } from '../agents';
import type { Follower, Ground } from '../ground';
import { startModels } from '../models';
import { BookTimeMachineService } from '../workspace';
import { startAssistant } from './start';

let vault: string;
let userData: string;
let ground: Ground;
let host: ScriptedHost;
let main: ScriptedWindow;
let model: StubModelServer;
let follower: Follower;
let stopArea: () => Promise<unknown>;

const book = () => join(vault, '雾港');
const read = (relPath: string) => readFileSync(join(book(), relPath), 'utf8');
function write(relPath: string, text: string) {
  mkdirSync(dirname(join(vault, relPath)), { recursive: true });
  writeFileSync(join(vault, relPath), text);
}

/** Everything is real but the model, the desktop and what the writer may not have: agents, skills and knowledge. */
async function start() {
  const scripted = scriptedGround(userData, () => vault);
  ({ host, main } = scripted);
  ground = scripted;
  const { vault: secrets, connections } = startModels(ground);
  for (const id of ['stub', 'other']) {
    const enabledModels = ['m1', 'm2'];
    const { baseUrl } = model;
    await connections.saveConnection({
      id,
      name: `接口 ${id}`,
      protocol: 'openai',
      baseUrl,
      apiKey: 'k',
      enabledModels,
    });
  }
  ground.settings.setChannelTarget('assistant', { kind: 'builtin-engine', connectionId: 'stub', modelId: 'm1' });
  const area = startAssistant(
    ground,
    {
      vault: secrets,
      connections,
      clis: new CliRegistry({ settingsStore: ground.settings }),
      harnesses: new HarnessRegistry(userData),
      skills: null,
      timeMachine: new BookTimeMachineService(join(userData, 'time-machine')),
      referenceShelf: null,
      knowledge: null,
      connectors: null,
    },
    () => vault,
  );
  follower = area.followers![0]!;
  stopArea = async () => area.stop?.();
}

async function answer(operation: string, payload: object = {}): Promise<IpcResult<unknown>> {
  return (await host.request(main, `assistant:${operation}`, { bookId: '雾港', ...payload })) as IpcResult<unknown>;
}
async function ask<Answer = BookRuntimeState>(operation: string, payload: object = {}): Promise<Answer> {
  const result = await answer(operation, payload);
  if (!result.ok) throw Object.assign(new Error(result.error), { code: result.code });
  return result.data as Answer;
}
const send = (text: string, payload: Partial<AssistantSendPayload> = {}) => ask('send', { text, ...payload });
/** What the window was told since it was last asked. */
const heard = () =>
  main.sent
    .splice(0)
    .filter(({ channel }) => channel === 'assistant:event')
    .map(({ payload }) => payload as AssistantEvent);
const shown = ({ activeThread }: BookRuntimeState) =>
  activeThread.messages.map(({ kind, text }) => (kind === 'chat' ? text : `${kind}: ${text}`));
const promptOf = (at: number) => model.chats.at(at)!.body.messages.at(-1).content as string;

beforeEach(async () => {
  vault = temporaryFolder();
  userData = join(temporaryFolder(), 'data');
  write('雾港/正文/第1章.md', '雨停了。');
  write('雾港/人物/林海.md', '船长');
  write('别的书/正文/1.md', '');
  model = await StubModelServer.start();
  await start();
});
afterEach(async () => {
  await stopArea();
  await model.close();
});

test('the assistant reads, writes what it may, and every change is taken back', async () => {
  const chapter = { path: '正文/第1章.md', content: '雨又下了。' };
  const note = { path: '人物/林海.md', content: '老船长' };
  model.script.push(
    { toolCalls: [{ name: 'book_read_file', args: { path: '人物/林海.md' } }] },
    {
      toolCalls: [
        { name: 'book_write_file', args: note },
        { name: 'book_write_file', args: chapter },
      ],
    },
    { thinking: '想', text: '改好了' },
    { toolCalls: [{ name: 'book_write_file', args: chapter }] },
    { text: '写好了' },
  );
  const first = await send('改林海');
  expect(shown(first)).toEqual(['改林海', '改好了']);
  const [, answered] = first.activeThread.messages;
  expect(answered!.thought).toBe('想');
  expect(answered!.toolSteps!.map(({ tool, status }) => [tool, status])).toEqual([
    ['book_read_file', 'done'],
    ['book_write_file', 'done'],
    ['book_write_file', 'error'],
  ]);
  expect(answered!.fileChanges!.map(({ relPath }) => relPath)).toEqual(['人物/林海.md']);
  expect([read('人物/林海.md'), read('正文/第1章.md')]).toEqual(['老船长', '雨停了。']);
  expect(heard().map(({ type }) => type)).toEqual(
    expect.arrayContaining(['snapshot', 'tool_step', 'file_change', 'delta', 'thought', 'done']),
  );

  const allowed = await ask('setManuscriptPermission', { enabled: true });
  expect(allowed.manuscriptEditPermission).toEqual({ enabled: true, sessionAllowed: true, bookAllowed: false });
  const second = await send('改第一章');
  expect(read('正文/第1章.md')).toBe('雨又下了。');
  expect(model.chats.at(-1)!.body.messages[0].content).toContain('受控正文改写已授权');

  const changes = second.activeThread.messages.flatMap(({ fileChanges }) => fileChanges ?? []);
  for (const { changeId } of changes) {
    expect(await ask('countLaterChanges', { changeId })).toEqual({ count: 0 });
    await ask('undoCheckpoint', { changeId, includeLater: false });
  }
  expect([read('人物/林海.md'), read('正文/第1章.md')]).toEqual(['船长', '雨停了。']);
  const { activeThread } = await ask('getState');
  expect(activeThread.messages.flatMap(({ fileChanges }) => fileChanges ?? []).every(({ undone }) => undone)).toBe(
    true,
  );
});

test('a stopped answer keeps its text and its changes', async () => {
  const write = { name: 'book_write_file', args: { path: '大纲/总纲.md', content: '一' } };
  model.script.push({ toolCalls: [write] }, { hold: new Promise(() => {}) });
  const running = send('写总纲', { requestId: 'r1' });
  await vi.waitFor(() => expect(model.chats).toHaveLength(2));
  await expect(ask('newThread')).rejects.toThrow('当前正在生成回复，请等待或停止后再新建会话');
  await expect(send('再来')).rejects.toThrow('请稍候或点击停止');
  expect(await ask('stop')).toEqual({ stopped: true });
  const state = await running;
  expect(state).toMatchObject({ busy: false, lastError: { code: 'ASSISTANT_FAILED', message: '作者已停止本轮输出' } });
  expect(shown(state)).toEqual(['写总纲', '> [已中断: 作者已停止本轮输出]']);
  expect(state.activeThread.messages[1]!.fileChanges).toHaveLength(1);
  const [error, done] = heard().slice(-2);
  expect(error).toMatchObject({ type: 'error', requestId: 'r1', state: { busy: true } });
  expect(done).toMatchObject({ type: 'done', state: { busy: false, liveFileChanges: [] } });

  model.script.push({ text: '开头', hold: new Promise(() => {}) });
  const next = send('继续');
  await vi.waitFor(() => expect(heard().some(({ type }) => type === 'delta')).toBe(true));
  await ask('stop');
  expect(shown(await next).at(-1)).toBe('开头\n\n> [已中断: 作者已停止本轮输出]');
  expect(await ask('stop')).toEqual({ stopped: false });
});

test('a failure of the model is told, and the message stays', async () => {
  model.script.push({ status: 401, json: { error: { message: 'bad key' } } });
  const state = await send('在吗', { mentions: ['人物/林海.md', '人物/林海.md'] });
  expect(state.lastError!.message).toContain('鉴权失败');
  expect(state.activeThread.messages).toEqual([expect.objectContaining({ text: '在吗', mentions: ['人物/林海.md'] })]);
  expect(promptOf(-1)).toContain('【@提及文件：人物/林海.md】\n船长');
  expect((await send('还在吗')).lastError).toBeNull();
});

test('another model is told what was talked about', async () => {
  await send('第一问');
  ground.settings.setChannelTarget('assistant', { kind: 'builtin-engine', connectionId: 'other', modelId: 'm2' });
  const state = await send('第二问');
  expect(shown(state)).toEqual([
    '第一问',
    'OK',
    'handoff: 已切换至 接口 other (m2) · 已自动交接前序上下文',
    '第二问',
    'OK',
  ]);
  expect(promptOf(-1)).toMatch(/^<handoff_context data_only="true" from="接口 stub \(m1\)" to="接口 other \(m2\)">/);
  expect(model.chats.at(-1)!.body.messages.map(({ role }: { role: string }) => role)).toEqual([
    'system',
    'user',
    'assistant',
    'user',
  ]);
  await send('第三问');
  expect(promptOf(-1)).toBe('第三问');
});

test('a book that is being answered stays in the window until it has its answer', async () => {
  let release = () => {};
  model.script.push({ text: '好', hold: new Promise<void>((resolve) => (release = resolve)) });
  const running = send('问');
  await vi.waitFor(() => expect(model.chats).toHaveLength(1));
  const other = { bookId: '别的书' };
  expect(await ask('setBookScope', other)).toMatchObject({ bookId: '雾港', busy: true, pendingScopeSync: true });
  release();
  expect(await running).toMatchObject({ busy: false, pendingScopeSync: false });
  expect(await ask('setBookScope', other)).toMatchObject({ bookId: '别的书', bookTitle: '别的书' });
  expect(await ask('getState', { bookId: '__global__' })).toMatchObject({
    bookKey: '__global__',
    bookRoot: null,
    bookTitle: '通用创作助手',
  });
  await expect(ask('setManuscriptPermission', { bookId: '__global__', enabled: true })).rejects.toMatchObject({
    code: 'NO_BOOK_SELECTED',
  });
});

test('what is sent must be a message, and chapters stay closed in a new thread', async () => {
  for (const text of ['   ', '长'.repeat(16_001)]) await expect(send(text)).rejects.toThrow('请输入 1 至 16000 字');
  await expect(ask('setManuscriptPermission', { enabled: 'yes' })).rejects.toThrow('正文编辑权限开关参数无效');
  await expect(ask('setMode', { modeId: 'none' })).rejects.toThrow('找不到指定的创作模式: none');
  await ask('setManuscriptPermission', { enabled: true });
  const { manuscriptEditPermission, activeThreadId } = await ask('newThread', { title: '新的' });
  expect(manuscriptEditPermission.enabled).toBe(false);
  const { activeThread, threads } = await send('问', { threadId: activeThreadId, modeId: 'topic' });
  expect([activeThread.modeId, activeThread.title, threads.length]).toEqual(['topic', '新的', 2]);
  expect(await ask('respondPermission', { id: 'x', optionId: 'y' })).toEqual({ ok: false });
});

test('conversations and undo follow a renamed book, and a new book at its old place begins anew', async () => {
  const content = { path: '正文/第1章.md', content: '改' };
  model.script.push({ toolCalls: [{ name: 'book_write_file', args: content }] }, { text: '好' });
  await ask('setManuscriptPermission', { enabled: true, permissionScope: 'book' });
  await send('改');
  const renamed = join(vault, '新名');
  renameSync(book(), renamed);
  await follower.bookMoved!(book(), renamed);
  const moved = await ask('getState', { bookId: '新名' });
  expect(shown(moved)).toEqual(['改', '好']);
  expect(moved.manuscriptEditPermission.enabled).toBe(false);
  const { changeId } = moved.activeThread.messages[1]!.fileChanges![0]!;
  await ask('undoCheckpoint', { bookId: '新名', changeId, includeLater: false });
  expect(readFileSync(join(renamed, '正文/第1章.md'), 'utf8')).toBe('雨停了。');

  write('雾港/正文/1.md', '');
  expect(shown(await ask('getState'))).toEqual([]);
  await send('旧书');
  rmSync(book(), { recursive: true });
  write('雾港/正文/1.md', '');
  await follower.bookCreated!(book());
  expect(shown(await ask('getState'))).toEqual([]);
});

test('an answer that was lost in a crash comes back with its changes', async () => {
  const write = { name: 'book_write_file', args: { path: '大纲/总纲.md', content: '一' } };
  model.script.push({ toolCalls: [write] }, { hold: new Promise(() => {}) });
  const running = send('写');
  await vi.waitFor(() => expect(model.chats).toHaveLength(2));
  const survived = join(temporaryFolder(), 'copy');
  cpSync(userData, survived, { recursive: true });
  await ask('stop');
  await running;
  await stopArea();

  userData = survived;
  await start();
  const state = await ask('getState');
  expect(shown(state)).toEqual(['写', '> [已中断: 应用意外退出]']);
  const { changeId } = state.activeThread.messages[1]!.fileChanges![0]!;
  await ask('undoCheckpoint', { changeId, includeLater: false });
  expect(existsSync(join(book(), '大纲/总纲.md'))).toBe(false);
});

test('a long answer is told in few events', async () => {
  const pieces = Array.from({ length: 2000 }, () => '长'.repeat(50));
  model.script.push({ text: pieces });
  const state = await send('写长一点');
  expect(shown(state)[1]).toHaveLength(100_000);
  const deltas = heard().filter((event) => event.type === 'delta');
  expect(deltas.length).toBeGreaterThan(0);
  expect(deltas.reduce((sum, { partial }) => sum + partial.length, 0)).toBeLessThan(5_000_000);
  for (const { delta, partial } of deltas) expect(partial.endsWith(delta)).toBe(true);
});

test('what a page sends of the open document is checked', async () => {
  const activeDocument = { relPath: ' 正文/第1章.md\n', content: '字'.repeat(9000), cursorLine: 2.9, startLine: -3 };
  await send('看', { activeDocument: activeDocument as never });
  expect(promptOf(-1)).toContain('【当前打开文档：正文/第1章.md (L1-1)】');
  await send('看', { activeDocument: { relPath: '\r\n', content: 'x', dirty: true } });
  expect(promptOf(-1)).toBe('看');
});

test('only the main window may talk to the assistant', async () => {
  ground.windows.openBoardPopoutWindow({ workspaceRoot: vault, bookId: '雾港', bookRoot: book() });
  const refused = await host.request(host.opened.at(-1)!, 'assistant:getState', { bookId: '雾港' });
  expect(refused).toMatchObject({ ok: false, code: 'FORBIDDEN_WINDOW' });
  expect(readdirSync(vault)).toContain('雾港');
});
