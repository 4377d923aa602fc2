import fs, { cpSync, existsSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AssistantEvent, BookRuntimeState } from '../../shared/records/assistant';
import { AssistantDesk, shown } from '../../tests/assistant-desk';
import { temporaryFolder } from '../../tests/temporary-folder';
import { SecretVault } from '../models/vault';

let desk: AssistantDesk;
const promptOf = (at: number) => desk.model.chats.at(at)!.body.messages.at(-1).content as string;
const forever = new Promise(() => {});

beforeEach(async () => {
  desk = await AssistantDesk.open();
});
afterEach(() => desk.close());

test('the assistant reads, writes what it may, and every change is taken back', async () => {
  const chapter = { path: '正文/第1章.md', content: '雨又下了。' };
  const note = { path: '人物/林海.md', content: '老船长' };
  desk.model.script.push(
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
  const first = await desk.send('改林海');
  expect(shown(first)).toEqual(['改林海', '改好了']);
  const [, answered] = first.activeThread.messages;
  expect(answered!.thought).toBe('想');
  expect(answered!.toolSteps!.map(({ tool, status }) => [tool, status])).toEqual([
    ['book_read_file', 'done'],
    ['book_write_file', 'done'],
    ['book_write_file', 'error'],
  ]);
  expect(answered!.fileChanges!.map(({ relPath }) => relPath)).toEqual(['人物/林海.md']);
  expect([desk.read('人物/林海.md'), desk.read('正文/第1章.md')]).toEqual(['老船长', '雨停了。']);
  expect(desk.heard().map(({ type }) => type)).toEqual(
    expect.arrayContaining(['snapshot', 'tool_step', 'file_change', 'delta', 'thought', 'done']),
  );

  const allowed = await desk.ask('setManuscriptPermission', { enabled: true });
  expect(allowed.manuscriptEditPermission).toEqual({ enabled: true, sessionAllowed: true, bookAllowed: false });
  const second = await desk.send('改第一章');
  expect(desk.read('正文/第1章.md')).toBe('雨又下了。');
  expect(desk.model.chats.at(-1)!.body.messages[0].content).toContain('受控正文改写已授权');

  const changes = second.activeThread.messages.flatMap(({ fileChanges }) => fileChanges ?? []);
  for (const { changeId } of changes) {
    expect(await desk.ask('countLaterChanges', { changeId })).toEqual({ count: 0 });
    await desk.ask('undoCheckpoint', { changeId, includeLater: false });
  }
  expect([desk.read('人物/林海.md'), desk.read('正文/第1章.md')]).toEqual(['船长', '雨停了。']);
  const { activeThread } = await desk.ask('getState');
  expect(activeThread.messages.flatMap(({ fileChanges }) => fileChanges ?? []).every(({ undone }) => undone)).toBe(
    true,
  );
});

test('the open document is read and changed under the name that the prompt gives it', async () => {
  const path = '雾港/人物/林海.md';
  const patch = { path, target: '船长', replacement: '大副' };
  desk.model.script.push({ toolCalls: [{ name: 'book_read_file', args: { path } }] });
  desk.model.script.push({ toolCalls: [{ name: 'book_patch_file', args: patch }] }, { text: '好' });
  await desk.send('他是大副', { activeDocument: { relPath: path, content: '船长' } as never });
  expect(promptOf(0)).toContain(`【当前打开文档：${path} `);
  expect(desk.read('人物/林海.md')).toBe('大副');
  // A quoted passage is named like that, too.
  desk.model.script.push({ toolCalls: [{ name: 'book_read_file', args: { path } }] }, { text: '好' });
  await desk.send('前后文呢', { attachments: [{ relPath: path, startLine: 1, endLine: 1, text: '大副' }] });
  expect(promptOf(4)).toContain('"content":"大副"');
});

test('a note that the writer names is read in whatever folder it lies', async () => {
  const path = '大纲.md';
  desk.write(`雾港/${path}`, `${'潮'.repeat(5000)}灯灭了`);
  const read = { toolCalls: [{ name: 'book_read_file', args: { path } }] };
  desk.model.script.push({ text: '好' }, { text: '{"summary":"对得上"}' }, read, { text: '好' }, read);
  await desk.send('对得上吗', { mentions: [path] });
  expect(promptOf(0)).toContain(`【@提及文件：${path}】\n潮`);
  await desk.send('/compact');
  await desk.send('结局呢');
  expect(promptOf(3)).toContain('灯灭了');
  await desk.ask('newThread');
  await desk.send('看看大纲');
  expect(promptOf(5)).toContain('FORBIDDEN_READ_PATH');
});

test('what the writer adds to a document while the assistant works on it stays', async () => {
  const path = '人物/林海.md';
  const read = { toolCalls: [{ name: 'book_read_file', args: { path } }] };
  const write = (content: string) => ({ toolCalls: [{ name: 'book_write_file', args: { path, content } }] });
  let release = () => {};
  desk.model.script.push(read, { ...write('老船长'), hold: new Promise<void>((resolve) => (release = resolve)) });
  desk.model.script.push(read, write('老船长，怕水'), write('老船长，怕水。'), { text: '好' });
  const running = desk.send('改林海');
  await vi.waitFor(() => expect(desk.model.chats).toHaveLength(2), 5000);
  desk.write(`雾港/${path}`, '船长，怕水');
  release();
  const { toolSteps } = (await running).activeThread.messages[1]!;
  expect(toolSteps!.map(({ status }) => status)).toEqual(['done', 'error', 'done', 'done', 'done']);
  expect(toolSteps![1]!.detail).toContain('请重新读取');
  expect(desk.read(path)).toBe('老船长，怕水。');
});

test('what the writer adds to a document that the question shows stays, too', async () => {
  const write = (name: string) => ({
    toolCalls: [{ name: 'book_write_file', args: { path: `人物/${name}.md`, content: '大副' } }],
  });
  desk.write('雾港/人物/阿葵.md', '厨娘');
  let release = () => {};
  desk.model.script.push({ ...write('林海'), hold: new Promise<void>((resolve) => (release = resolve)) });
  desk.model.script.push(write('阿葵'), { text: '好' });
  const activeDocument = { relPath: '雾港/人物/林海.md', content: '船长' } as never;
  const running = desk.send('都改成大副', { activeDocument, mentions: ['人物/阿葵.md'] });
  await vi.waitFor(() => expect(desk.model.chats).toHaveLength(1), 5000);
  desk.write('雾港/人物/林海.md', '船长，怕水');
  desk.write('雾港/人物/阿葵.md', '厨娘，会水');
  release();
  await running;
  expect([desk.read('人物/林海.md'), desk.read('人物/阿葵.md')]).toEqual(['船长，怕水', '厨娘，会水']);
});

test('a memory that the model knows only in part from its prompt is not replaced', async () => {
  const memory = `${'记'.repeat(4000)}结局`;
  desk.write('雾港/AGENTS.md', memory);
  const write = (text: string) => ({ toolCalls: [{ name: 'memory_write', args: { text } }] });
  desk.model.script.push(write('记'), { toolCalls: [{ name: 'memory_read' }] }, write(`${memory}。`), { text: '好' });
  const { toolSteps } = (await desk.send('更新进度')).activeThread.messages[1]!;
  expect(toolSteps!.map(({ status }) => status)).toEqual(['error', 'done', 'done']);
  expect(desk.read('AGENTS.md')).toBe(`${memory}。`);
});

test('a stopped answer keeps its text and its changes', async () => {
  const write = { name: 'book_write_file', args: { path: '大纲/总纲.md', content: '一' } };
  desk.model.script.push({ toolCalls: [write] }, { hold: forever });
  const running = desk.send('写总纲', { requestId: 'r1' });
  await vi.waitFor(() => expect(desk.model.chats).toHaveLength(2), 5000);
  await expect(desk.ask('newThread')).rejects.toThrow('当前正在生成回复，请等待或停止后再新建会话');
  await expect(desk.send('再来')).rejects.toThrow('请稍候或点击停止');
  expect(await desk.ask('stop')).toEqual({ stopped: true });
  const state = await running;
  expect(state).toMatchObject({ busy: false, lastError: { code: 'ASSISTANT_FAILED', message: '作者已停止本轮输出' } });
  expect(shown(state)).toEqual(['写总纲', '> [已中断: 作者已停止本轮输出]']);
  expect(state.activeThread.messages[1]!.fileChanges).toHaveLength(1);
  const [error, done] = desk.heard().slice(-2);
  expect(error).toMatchObject({ type: 'error', requestId: 'r1', state: { busy: true } });
  expect(done).toMatchObject({ type: 'done', state: { busy: false, liveFileChanges: [] } });

  desk.model.script.push({ text: '开头', hold: forever });
  const next = desk.send('继续');
  await vi.waitFor(() => expect(desk.heard().some(({ type }) => type === 'delta')).toBe(true));
  await desk.ask('stop');
  expect(shown(await next).at(-1)).toBe('开头\n\n> [已中断: 作者已停止本轮输出]');
  expect(await desk.ask('stop')).toEqual({ stopped: false });
});

test('a failure of the model is told, and the message stays', async () => {
  desk.model.script.push({ status: 401, json: { error: { message: 'bad key' } } });
  const state = await desk.send('在吗', { mentions: ['人物/林海.md', '人物/林海.md'] });
  expect(state.lastError!.message).toContain('鉴权失败');
  expect(state.activeThread.messages).toEqual([expect.objectContaining({ text: '在吗', mentions: ['人物/林海.md'] })]);
  expect(promptOf(-1)).toContain('【@提及文件：人物/林海.md】\n船长');
  expect((await desk.send('还在吗')).lastError).toBeNull();
});

test('another model is told what was talked about', async () => {
  await desk.send('第一问');
  desk.choose({ connectionId: 'other', modelId: 'm2' });
  const state = await desk.send('第二问');
  expect(shown(state)).toEqual([
    '第一问',
    'OK',
    'handoff: 已切换至 接口 other (m2) · 已自动交接前序上下文',
    '第二问',
    'OK',
  ]);
  expect(promptOf(-1)).toMatch(/^<handoff_context data_only="true" from="接口 stub \(m1\)" to="接口 other \(m2\)">/);
  expect(desk.model.chats.at(-1)!.body.messages.map(({ role }: { role: string }) => role)).toEqual([
    'system',
    'user',
    'assistant',
    'user',
  ]);
  await desk.send('第三问');
  expect(promptOf(-1)).toBe('第三问');

  desk.model.script.push({ text: '{"summary":"林海怕水"}' });
  await desk.send('/compact');
  await desk.send('第四问');
  desk.choose({ connectionId: 'stub' });
  await desk.send('第五问');
  expect(desk.model.chats.at(-1)!.body.messages[1].content).toBe('[历史对话压缩摘要]\n林海怕水');
});

test('a book that is being answered stays in the window until it has its answer', async () => {
  desk.write('别的书/正文/1.md', '');
  let release = () => {};
  desk.model.script.push({ text: '好', hold: new Promise<void>((resolve) => (release = resolve)) });
  const running = desk.send('问');
  await vi.waitFor(() => expect(desk.model.chats).toHaveLength(1), 5000);
  const other = { bookId: '别的书' };
  expect(await desk.ask('setBookScope', other)).toMatchObject({ bookId: '雾港', busy: true, pendingScopeSync: true });
  release();
  expect(await running).toMatchObject({ busy: false, pendingScopeSync: false });
  expect(await desk.ask('setBookScope', other)).toMatchObject({ bookId: '别的书', bookTitle: '别的书' });
  expect(await desk.ask('getState', { bookId: '__global__' })).toMatchObject({
    bookKey: '__global__',
    bookRoot: null,
    bookTitle: '通用创作助手',
  });
  await expect(desk.ask('setManuscriptPermission', { bookId: '__global__', enabled: true })).rejects.toMatchObject({
    code: 'NO_BOOK_SELECTED',
  });
});

test('what is sent must be a message, and chapters stay closed in a new thread', async () => {
  for (const text of ['   ', '长'.repeat(16_001)])
    await expect(desk.send(text)).rejects.toThrow('请输入 1 至 16000 字');
  await expect(desk.ask('setManuscriptPermission', { enabled: 'yes' })).rejects.toThrow('正文编辑权限开关参数无效');
  await expect(desk.ask('setMode', { modeId: 'none' })).rejects.toThrow('找不到指定的创作模式: none');
  await desk.ask('setManuscriptPermission', { enabled: true });
  const { manuscriptEditPermission, activeThreadId } = await desk.ask('newThread', { title: '新的' });
  expect(manuscriptEditPermission.enabled).toBe(false);
  const { activeThread, threads } = await desk.send('问', { threadId: activeThreadId, modeId: 'topic' });
  expect([activeThread.modeId, activeThread.title, threads.length]).toEqual(['topic', '新的', 2]);
  expect(await desk.ask('respondPermission', { id: 'x', optionId: 'y' })).toEqual({ ok: false });
});

test('conversations and undo follow a renamed book, and a new book at its old place begins anew', async () => {
  const content = { path: '正文/第1章.md', content: '改' };
  desk.model.script.push({ toolCalls: [{ name: 'book_write_file', args: content }] }, { text: '好' });
  await desk.ask('setManuscriptPermission', { enabled: true, permissionScope: 'book' });
  await desk.send('改');
  const renamed = join(desk.vault, '新名');
  renameSync(desk.book, renamed);
  await desk.follower.bookMoved!(desk.book, renamed);
  const moved = await desk.ask('getState', { bookId: '新名' });
  expect(shown(moved)).toEqual(['改', '好']);
  expect(moved.manuscriptEditPermission.enabled).toBe(false);
  const { changeId } = moved.activeThread.messages[1]!.fileChanges![0]!;
  await desk.ask('undoCheckpoint', { bookId: '新名', changeId, includeLater: false });
  expect(readFileSync(join(renamed, '正文/第1章.md'), 'utf8')).toBe('雨停了。');

  desk.write('雾港/正文/1.md', '');
  expect(shown(await desk.ask('getState'))).toEqual([]);
  await desk.send('旧书');
  rmSync(desk.book, { recursive: true });
  desk.write('雾港/正文/1.md', '');
  await desk.follower.bookMoved!(desk.book, join(desk.vault, '别处'));
  expect(shown(await desk.ask('getState'))).toEqual([]);
});

test('conversations follow a renamed book, also once more after a crash, while Windows holds what its agent still uses', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await desk.send('问');
  const renamed = join(desk.vault, '新名');
  renameSync(desk.book, renamed);
  const rename = fs.renameSync;
  const holding = vi.spyOn(fs, 'renameSync').mockImplementation((from, to) => {
    if (/\/([\da-f]{16}|\.agents)$/.test(String(from))) throw new Error('EBUSY');
    rename(from, to);
  });
  syncBuiltinESMExports();
  for (const _ of ['now', 'once more']) await desk.follower.bookMoved!(desk.book, renamed);
  holding.mockRestore();
  expect(shown(await desk.ask('getState', { bookId: '新名' }))[0]).toBe('问');
});

test('writer and model find a changed document also after it was renamed', async () => {
  const content = { path: '人物/林海.md', content: '老船长' };
  desk.model.script.push({ toolCalls: [{ name: 'book_write_file', args: content }] }, { text: '好' });
  await desk.send('改');
  desk.heard();
  renameSync(join(desk.book, '人物/林海.md'), join(desk.book, '人物/老林.md'));
  const pairs = [{ from: '人物/林海.md', to: '人物/老林.md' }];
  await desk.follower.renamedInBook!({ bookId: '雾港', bookRoot: desk.book }, pairs);
  const { state } = desk.heard().at(-1) as { state: BookRuntimeState };
  expect(state.activeThread.messages[1]!.fileChanges).toMatchObject([{ relPath: '人物/老林.md' }]);
  await desk.send('再改');
  expect(desk.model.chats.at(-1)!.body.messages.at(-2).content).toBe('好\n[本轮变更: 人物/老林.md(+1/-1)]');
});

test('a book that is renamed just when its answer ends has that answer once', async () => {
  desk.model.script.push({ text: '半', cut: true });
  const renamed = join(desk.vault, '新名');
  const send = desk.window.send.bind(desk.window);
  let moved: unknown;
  vi.spyOn(desk.window, 'send').mockImplementation((channel, event) => {
    send(channel, event);
    if ((event as AssistantEvent).type !== 'error') return;
    renameSync(desk.book, renamed);
    moved = desk.follower.bookMoved!(desk.book, renamed);
  });
  await desk.send('写');
  await moved;
  const answer = expect.stringMatching(/^半\n\n> \[已中断: .*STREAM_TRUNCATED/);
  expect(shown(await desk.ask('getState', { bookId: '新名' }))).toEqual(['写', answer]);
});

test('a book that is renamed while it is answered has once what there was of the answer', async () => {
  desk.model.script.push({ text: '半', hold: forever });
  const running = desk.send('写');
  await vi.waitFor(() => expect(desk.heard().some(({ type }) => type === 'delta')).toBe(true), 5000);
  const renamed = join(desk.vault, '新名');
  renameSync(desk.book, renamed);
  await desk.follower.bookMoved!(desk.book, renamed);
  const thread = ['写', '半\n\n> [已中断: 工作区或会话已切换，已中止当前回合]'];
  expect(shown(await running)).toEqual(thread);
  expect(shown(await desk.ask('getState', { bookId: '新名' }))).toEqual(thread);
});

test('an answer that was lost in a crash comes back with its changes', async () => {
  const write = { name: 'book_write_file', args: { path: '大纲/总纲.md', content: '一' } };
  desk.model.script.push({ toolCalls: [write] }, { hold: forever });
  const running = desk.send('写');
  await vi.waitFor(() => expect(desk.model.chats).toHaveLength(2), 5000);
  const survived = join(temporaryFolder(), 'copy');
  cpSync(desk.userData, survived, { recursive: true });
  await desk.ask('stop');
  await running;
  await desk.stop();

  await desk.start({ userData: survived });
  const state = await desk.ask('getState');
  expect(shown(state)).toEqual(['写', '> [已中断: 应用意外退出]']);
  const { changeId } = state.activeThread.messages[1]!.fileChanges![0]!;
  await desk.ask('undoCheckpoint', { changeId, includeLater: false });
  expect(existsSync(join(desk.book, '大纲/总纲.md'))).toBe(false);
});

test('who quits while an answer is written finds what there was of it', async () => {
  desk.model.script.push({ text: '开头', hold: forever });
  void desk.send('问');
  await vi.waitFor(() => expect(desk.heard().some(({ type }) => type === 'delta')).toBe(true), 5000);
  await desk.stop();
  // The program ends now, so nothing that is written later counts.
  const left = join(temporaryFolder(), 'copy');
  cpSync(desk.userData, left, { recursive: true });
  await desk.start({ userData: left });
  expect(shown(await desk.ask('getState'))).toEqual(['问', '开头\n\n> [已中断: 应用正在退出]']);
});

test('what a model says after it has used a tool is a paragraph of its own', async () => {
  const read = { name: 'book_read_file', args: { path: '人物/林海.md' } };
  desk.model.script.push({ text: '我先看看。', toolCalls: [read, read] }, { text: ['## 结论', '\n船长'] });
  expect(shown(await desk.send('看'))[1]).toBe('我先看看。\n\n## 结论\n船长');
});

test('thoughts that only their end shows as such stand neither in the answer nor in the next question', async () => {
  const read = { name: 'book_read_file', args: { path: '人物/林海.md' } };
  desk.model.script.push({ text: '我先看看。', toolCalls: [read] }, { text: ['想一', '想\n</th', 'ink>\n\n', '船长'] });
  const { activeThread } = await desk.send('看');
  expect(activeThread.messages[1]).toMatchObject({ text: '我先看看。\n\n船长', thought: '想一想' });
  expect(desk.heard()).toContainEqual(expect.objectContaining({ type: 'delta', partial: '我先看看。\n\n' }));
  await desk.send('然后');
  expect(JSON.stringify(desk.model.chats.at(-1)!.body.messages)).not.toContain('想一');
});

test('a long answer is told in few events', async () => {
  const pieces = Array.from({ length: 2000 }, () => '长'.repeat(50));
  desk.model.script.push({ text: pieces });
  const state = await desk.send('写长一点');
  expect(shown(state)[1]).toHaveLength(100_000);
  const deltas = desk.heard().filter((event) => event.type === 'delta');
  expect(deltas.length).toBeGreaterThan(0);
  expect(deltas.reduce((sum, { partial }) => sum + partial.length, 0)).toBeLessThan(5_000_000);
  for (const { delta, partial } of deltas) expect(partial.endsWith(delta)).toBe(true);
});

test('what a page sends of the open document is checked', async () => {
  const activeDocument = { relPath: ' 正文/第1章.md\n', content: '字'.repeat(9000), cursorLine: 2.9, startLine: -3 };
  await desk.send('看', { activeDocument: activeDocument as never });
  expect(promptOf(-1)).toContain('【当前打开文档：正文/第1章.md (L1-1)】');
  await desk.send('看', { activeDocument: { relPath: '\r\n', content: 'x', dirty: true } });
  expect(promptOf(-1)).toBe('看');
});

test('only the main window may talk to the assistant', async () => {
  desk.ground.windows.openBoardPopoutWindow({ workspaceRoot: desk.vault, bookId: '雾港', bookRoot: desk.book });
  const refused = await desk.host.request(desk.host.opened.at(-1)!, 'assistant:getState', { bookId: '雾港' });
  expect(refused).toMatchObject({ ok: false, code: 'FORBIDDEN_WINDOW' });
});

test('who only looks at a conversation is not asked to open the keyring', async () => {
  const secrets = () => readFileSync(join(desk.userData, 'secrets.vault'), 'utf8');
  const before = secrets();
  await desk.ask('getState');
  expect(secrets()).toBe(before);
  await desk.send('你好');
  expect(secrets()).not.toBe(before);
});

test('what was changed can be taken back as soon as a keyring that was locked at the start is open', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await desk.ask('setManuscriptPermission', { enabled: true });
  const args = { path: '正文/第1章.md', content: '雨又下了。' };
  desk.model.script.push({ toolCalls: [{ name: 'book_write_file', args }] }, { text: '写好了' });
  const { activeThread } = await desk.send('改第一章');
  const [change] = activeThread.messages.flatMap(({ fileChanges }) => fileChanges ?? []);
  await desk.stop();
  await desk.start();

  const locked = Object.assign(new Error('locked'), { code: 'SAFE_STORAGE_UNAVAILABLE' });
  const reading = (['get', 'listKeys'] as const).map((read) =>
    vi.spyOn(SecretVault.prototype, read).mockImplementation(() => {
      throw locked;
    }),
  );
  const undo = () => desk.ask('undoCheckpoint', { changeId: change!.changeId, includeLater: false });
  await expect(undo()).rejects.toMatchObject({ code: 'CHECKPOINT_NOT_FOUND' });
  for (const spy of reading) spy.mockRestore();
  await undo();
  expect(desk.read('正文/第1章.md')).toBe('雨停了。');
});
