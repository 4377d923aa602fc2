/*
 * Sends slash commands through a real AssistantService that works on temporary folders and talks
 * to a stub model server. Before each test the book, the user data, the server and the service are
 * made anew. Answers are queued in model.script before the send that uses them, and a request for
 * which nothing is queued gets 'OK'. Afterwards model.chats tells what the model was asked, told
 * what the window heard, and the book's folder what was written.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AssistantEvent, AssistantMessage, KbCitation } from '#shared/records/assistant';
import { scriptedGround } from '../../../tests/scripted-ground';
import { StubModelServer } from '../../../tests/stub-model-server';
import { temporaryFolder } from '../../../tests/temporary-folder';
import type { AssistantServices } from '../given';
import { AssistantService } from '../service';
import { parseCompactPayload } from './compaction';

let book: string;
let userData: string;
let model: StubModelServer;
let assistant: AssistantService;
let hasApiKey: boolean;
let told: AssistantEvent[];

const scope = () => ({ bookRoot: book, bookTitle: '雾港' });
/**
 * The fields of over come after the scope, so a test can replace the book, as the general
 * conversation does with a null bookRoot.
 */
const send = (text: string, over = {}) => assistant.send({ ...scope(), ...over, text });
const inBook = (name: string) => readFileSync(join(book, name), 'utf8');
async function last(text: string): Promise<AssistantMessage> {
  return (await send(text)).activeThread.messages.at(-1)!;
}

beforeEach(async () => {
  book = join(temporaryFolder(), '雾港');
  userData = join(temporaryFolder(), 'data');
  mkdirSync(join(book, '正文'), { recursive: true });
  model = await StubModelServer.start();
  hasApiKey = true;
  told = [];
  const { windows, settings } = scriptedGround(userData, () => book);
  const connection = { id: 'stub', name: '接口', protocol: 'openai', model: 'm', apiKey: 'k', apiKeyOptional: false };
  const services = {
    userData,
    settings,
    connections: {
      // hasApiKey is read at each call, so a test that sets it to false in the middle takes the
      // model away from the next command on.
      resolveConnection: async () => ({ ...connection, baseUrl: model.baseUrl, hasApiKey }),
    },
    vault: { get: () => null, set: () => {} },
    skills: {
      getEnabledSkillIds: async () => [],
      listSkills: async () => ({ skills: [] }),
      syncWorkspaceSkills: async () => {},
    },
    knowledge: { listMounts: async () => [] },
    connectors: { listConnectors: async () => [] },
    referenceShelf: { search: async () => ({ hits: [], message: '当前参考书架为空' }) },
  } as unknown as AssistantServices;
  assistant = new AssistantService({ services, windows, authorize: (asked) => asked });
  assistant.emit = (event) => told.push(event);
});
afterEach(async () => {
  await assistant.dispose();
  await model.close();
});

test('commands answer without a model', async () => {
  // Neither the capitals nor the word after the command matter. The count of 0 shows that the
  // command itself is not yet among the messages.
  expect((await last('/STATUS bitte')).text).toBe(
    '当前状态：\n- 作品：《雾港》\n- 助手通道：接口\n- 当前模型：m\n- 已启用技能包：0 个\n- 当前会话消息数：0',
  );
  // A book without a memory gets the heading shown that /init later writes, but looking at it
  // creates no file.
  expect((await last('/memory')).text).toMatch(/^### AGENTS\.md\n\n# 本书创作记忆/);
  expect(existsSync(join(book, 'AGENTS.md'))).toBe(false);
  expect((await last('/init')).text).toContain('现有设定文档 0 份、正文章节 0 章，AGENTS.md 已就绪。');
  expect(inBook('AGENTS.md')).toContain('# 本书创作记忆');

  // The memory takes the argument as one line, so the line break becomes a space. Its change
  // carries the id by which the undo then brings back the text of /init.
  const { text, fileChanges } = await last('/memory 写到第三章\n主角受伤');
  expect([text, inBook('AGENTS.md')]).toEqual(['已更新本书 AGENTS.md。', '写到第三章 主角受伤']);
  await assistant.undoCheckpoint(scope(), fileChanges![0]!.changeId, false);
  expect(inBook('AGENTS.md')).toContain('# 本书创作记忆');

  expect((await last('/log')).text).toBe('当前创作日志为空。');
  expect((await last('/search')).text).toBe('当前参考书架为空');
  expect(model.chats).toHaveLength(0);
  // One for each of the six commands sent above; the undo between them adds none.
  expect(told.filter(({ type }) => type === 'done')).toHaveLength(6);
  expect(told.every((event) => !('state' in event) || !event.state?.busy)).toBe(true);
});

test('what is no command goes to the model, and a failing one leaves the assistant idle', async () => {
  // A space right after the slash makes this an ordinary question, which the stub answers with its
  // 'OK'.
  expect((await last('/ status')).text).toBe('OK');
  const general = { bookRoot: null, bookId: '__global__' };
  await expect(send('/memory', general)).rejects.toThrow('请先打开具体作品，再查看或更新 AGENTS.md。');
  expect((await assistant.getState(general)).busy).toBe(false);
});

test('the memory is not replaced when its old text cannot be kept', async () => {
  writeFileSync(join(book, 'AGENTS.md'), '三年的笔记');
  await assistant.getState(scope());
  // A plain file now stands where the folder of the ledgers belongs. The write has to be announced
  // there first, so it fails before it reaches AGENTS.md.
  writeFileSync(join(userData, 'assistant-checkpoints'), 'no folder, so nothing can be recorded');
  await expect(send('/memory 新')).rejects.toThrow();
  expect(inBook('AGENTS.md')).toBe('三年的笔记');
});

test('/clear files the thread in the log and begins a new one', async () => {
  await send('第一件事\n  很重要');
  const { activeThread, threads } = await send('/clear');
  expect([activeThread.messages, threads.length]).toEqual([[], 2]);
  expect(inBook('创作日志.md')).toContain(' · 第一件事 很重要\n- 第一件事 很重要');
  // The thread is empty this time, so there is nothing to file and the log keeps its single
  // heading.
  await send('/clear');
  expect(inBook('创作日志.md').match(/^### /gm)).toHaveLength(1);
  expect(told.at(-1)).toMatchObject({ type: 'snapshot', state: { busy: false } });
});

test('/clear after a failed question leaves no trace in the old thread', async () => {
  model.script.push({ status: 500, json: {} });
  // A question that the model fails to answer does not reject, and the thread keeps the question
  // alone. The count of 1 is compared again after /clear, which must add neither itself nor an
  // answer to the old thread.
  const { activeThread } = await send('问');
  expect(activeThread.messages).toHaveLength(1);
  await send('/clear');
  const again = await assistant.selectThread(scope(), activeThread.id);
  expect(again.activeThread.messages).toHaveLength(1);
});

test('/compact replaces the thread by a summary', async () => {
  expect((await send('/compact')).activeThread.messages).toEqual([]);
  for (let index = 1; index <= 9; index++) await send(`第${index}问`);
  const payload = { summary: '定了结局', logTitle: '长'.repeat(30) };
  // The payload is wrapped in a sentence and a code fence, which have to be peeled off. Its title
  // of 30 characters reaches the log cut to 24.
  model.script.push({ text: `好的：\n\`\`\`json\n${JSON.stringify(payload)}\n\`\`\`` });
  const { activeThread } = await send('/compact 记住结局');
  expect(activeThread).toMatchObject({
    compactedSummary: '定了结局',
    messages: [{ kind: 'compact', text: '定了结局' }],
  });
  expect(activeThread.messages[0]!.fileChanges).toHaveLength(1);
  expect(inBook('创作日志.md')).toContain(` · ${'长'.repeat(24)}\n- 定了结局`);
  const asked = model.chats.at(-1)!.body;
  expect(asked.tools).toBeUndefined();
  const prompt: string = asked.messages.at(-1).content;
  expect(prompt).toMatch(/^作品：《雾港》\n额外要求：记住结局\n\n历史对话：\n- 第1轮·作者：第1问/);
  // Splitting gives two pieces exactly when the question occurs once, so no round is left out of
  // the prompt or repeated in it.
  for (let index = 1; index <= 9; index++) expect(prompt.split(`第${index}问`)).toHaveLength(2);

  await send('后来呢');
  expect(model.chats.at(-1)!.body.messages[1].content).toBe('[历史对话压缩摘要]\n定了结局');
});

test('what was changed before a summary can still be taken back', async () => {
  await send('/memory 甲');
  const changesIn = async (text: string) => (await last(text)).fileChanges!.map(({ relPath }) => relPath);
  // The summary replaces the message that held the change of AGENTS.md, so it takes that change
  // over, ahead of its own entry in the log. Without this the writer would have nothing left to
  // undo it by.
  expect(await changesIn('/compact')).toEqual(['AGENTS.md', '创作日志.md']);
  await send('问');
  const { fileChanges } = await last('/compact');
  await assistant.undoCheckpoint(scope(), fileChanges![0]!.changeId, false);
  expect(existsSync(join(book, 'AGENTS.md'))).toBe(false);
  await send('问');
  // The undone change of AGENTS.md is not carried on. The log is named once, although the first
  // compaction changed it too.
  expect(await changesIn('/compact')).toEqual(['创作日志.md']);
});

test('without a model the last messages and the old summary are kept, and the whole thread beside them', async () => {
  await send('问');
  model.script.push({ text: '{"summary":"旧摘要"}' });
  await send('/compact');
  await send('新问题');
  hasApiKey = false;
  const { activeThread } = await send('/compact');
  // Without a key the old summary stays in front and the messages since then follow it as a list.
  expect(activeThread.compactedSummary).toBe('旧摘要\n- 作者：新问题\n- 助手：OK');
  const [session] = readdirSync(join(userData, 'assistant-sessions'));
  const threads = join(userData, 'assistant-sessions', session!, 'threads');
  const copy = JSON.parse(readFileSync(join(threads, `${activeThread.id}.precompact.json`), 'utf8'));
  // The copy holds what stood there before: the first summary, the question and its answer.
  expect(copy.messages).toHaveLength(3);
});

test('without a model the newest is what the log gets, and what the next model still sees', async () => {
  await send('问');
  // The old summary has 800 lines of four characters, 3200 in all, far longer than the new
  // messages. The log must get the new ones alone, while the next request must show the beginning
  // of the old text and the newest lines; the pattern leaves open what lies between.
  model.script.push({ text: JSON.stringify({ summary: '旧设定\n'.repeat(800) }) });
  await send('/compact');
  await send('新问题');
  hasApiKey = false;
  await send('/compact');
  expect(inBook('创作日志.md').trimEnd()).toMatch(/ · 会话压缩归档\n- 作者：新问题\n- 助手：OK$/);
  await send('后来呢');
  expect(model.chats.at(-1)!.body.messages[1].content).toMatch(/^\[历史对话压缩摘要\]\n旧设定\n.*新问题\n- 助手：OK$/s);
});

test('a stopped compaction changes nothing', async () => {
  await send('问');
  // This promise never settles, so the request stays open until it is stopped. The first chat was
  // the question, hence the wait for a second one: only then is the compaction at work.
  model.script.push({ hold: new Promise(() => {}) });
  const running = send('/compact');
  await vi.waitFor(() => expect(model.chats).toHaveLength(2));
  // Without this the window would have no button to stop it.
  expect(told.at(-1)).toMatchObject({ type: 'snapshot', state: { busy: true, activity: '正在压缩会话…' } });
  await assistant.stop(scope());
  await expect(running).rejects.toThrow('已停止会话压缩');
  expect(told.at(-1)).toMatchObject({ type: 'done', state: { busy: false } });
  const { activeThread, busy } = await assistant.getState(scope());
  expect([activeThread.messages.length, busy, existsSync(join(book, '创作日志.md'))]).toEqual([2, false, false]);
});

// An error status, a text that breaks off, thinking without an answer and an empty answer. Unlike
// a missing key, none of them falls back on the last messages: the command rejects, and both
// messages stay.
test.each([
  { status: 429, json: {} },
  { text: '{"summary":"定', cut: true },
  { thinking: '想', tooLong: true },
  { text: '' },
])('a model that answers with %j costs nothing of the conversation', async (failure) => {
  await send('问');
  model.script.push(failure);
  await expect(send('/compact')).rejects.toThrow();
  const { activeThread, busy } = await assistant.getState(scope());
  expect([activeThread.messages.length, busy, existsSync(join(book, '创作日志.md'))]).toEqual([2, false, false]);
});

// The rows go from well-formed to hopeless: plain JSON, a fence, a raw line break inside a string,
// bare quotes with a trailing comma, prose, an empty summary and a blank answer. Missing bullets
// are made from the summary, where a single line break becomes a space: 'a' and 'b' on two lines
// give '- a b'. An empty summary makes the whole raw answer the summary.
test.each([
  ['{"summary":" a ","logTitle":" t ","logBullets":"- x"}', { summary: 'a', logTitle: 't', logBullets: '- x' }],
  ['```\n{"summary":"a\\nb"}\n```', { summary: 'a\nb', logTitle: '会话压缩归档', logBullets: '- a b' }],
  ['{书}：\n{"summary":"a\n说\\"b\\""}', { summary: 'a\n说"b"', logTitle: '会话压缩归档', logBullets: '- a 说"b"' }],
  ['{"summary":"说"b"。\\*","logTitle":"t",}', { summary: '说"b"。\\*', logTitle: 't', logBullets: '- 说"b"。\\*' }],
  ['一\n\n- 二', { summary: '一\n\n- 二', logTitle: '会话压缩归档', logBullets: '- 一\n- 二' }],
  ['{"summary":""}', { summary: '{"summary":""}', logTitle: '会话压缩归档', logBullets: '- {"summary":""}' }],
  [' ', { summary: '已完成阶段性上下文压缩。', logTitle: '会话压缩归档', logBullets: '- 完成阶段性讨论并归档压缩。' }],
])('the answer %j is understood', (raw, payload) => expect(parseCompactPayload(raw)).toEqual(payload));

test('compaction keeps the sources, first those that the model read', async () => {
  await send('问');
  const { activeThread } = await assistant.getState(scope());
  const cited = (docId: string, source: KbCitation['source']) => ({ docId, source }) as KbCitation;
  // These go into the very message that the service holds, so the next command finds them. There
  // are 18 different sources, a8 both retrieved and read.
  activeThread.messages[1]!.kbCitations = [
    ...Array.from({ length: 9 }, (_, index) => cited(`a${index}`, 'auto_retrieved')),
    ...Array.from({ length: 9 }, (_, index) => cited(`r${index}`, 'tool_read')),
    cited('a8', 'tool_read'),
  ];
  const kept = (await send('/compact')).activeThread.messages[0]!.kbCitations!;
  // Twelve are kept. The ten that were read come first, with a8 in front because it was listed
  // before r0, and a0 and a1 fill the two places left.
  expect(kept.map(({ docId }) => docId).join()).toBe('a8,r0,r1,r2,r3,r4,r5,r6,r7,r8,a0,a1');
});
