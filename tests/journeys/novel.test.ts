import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { installAgent } from '../agents/install';
import type { StubReply } from '../model-protocols';
import { StubModelServer } from '../stub-model-server';
import { lastingFolder } from '../temporary-folder';
import { Program } from './harness';

/**
 * A novel from the first idea to the exported book, as one writer lives it. Each test goes on where the last one ended.
 */
const BOOK = '退潮以后';
const CHAPTER = '正文/第一卷/第1章 新章节.md';
const KEEPER = '人物/温伯.md';
const OUTLINE = {
  '大纲/第一卷/借灯.md': '# 借灯\n\n台风过后，阿葵上山借灯，温伯不肯上塔。\n',
  '大纲/第一卷/点灯.md': '# 点灯\n\n阿葵自己爬上塔去，看见父亲的火种。\n',
  [KEEPER]: '守灯塔的老人。\n',
};
const NEXT = '正文/第一卷/第02章 新章节.md';
const KEPT = '雨点砸在玻璃上，像有人在外面数石子。';

const home = lastingFolder();
const sources = join(home, '灯塔资料');
const exported = join(home, '退潮以后.txt');
const env = { PATH: `${join(home, 'tools')}:${process.env.PATH}` };

let agent: ReturnType<typeof installAgent>;
let model: StubModelServer;
let program: Program;
let page: Page;

const button = (name: string) => page.getByRole('button', { name, exact: true });
const tab = (name: string) => page.getByRole('tab', { name });
const text = () => page.locator('.cm-content:visible').first();
const onDisk = (relPath: string) => readFileSync(join(program.documents, '岫檀铃书库', BOOK, relPath), 'utf8');
const panel = (title: string) => page.getByTitle(title, { exact: true }).click();

const writes = (documents: Record<string, string>): StubReply => ({
  toolCalls: Object.entries(documents).map(([path, content]) => ({ name: 'book_write_file', args: { path, content } })),
});

/** Asks the assistant, and waits for the end of its answer. */
async function ask(question: string, answer: string): Promise<void> {
  await page.getByRole('textbox', { name: '消息' }).fill(question);
  await button('发送消息').click();
  await page.locator('.reply', { hasText: answer }).getByTitle('复制回复').waitFor();
}

/** Writes a prompt at the end of the chapter, and lets a passage grow in its place. */
async function grow(prompt: string, passage: string): Promise<void> {
  await text().click();
  await page.keyboard.press('Control+End');
  await page.keyboard.insertText(`((${prompt}))`);
  await page.keyboard.press('ArrowLeft');
  model.script.push({ text: [...passage] });
  await page.keyboard.press('Alt+e');
  await page.getByText('扩写预览').waitFor();
  await text().getByText(passage).waitFor();
}

beforeAll(async () => {
  mkdirSync(sources);
  writeFileSync(join(sources, '煤油灯.md'), '# 煤油灯\n\n灯芯剪成弧形，火焰才不冒黑烟。\n');
  const run = [{ line: { type: 'result', result: '我接着说。' } }];
  agent = installAgent(join(home, 'tools'), 'claude', { '--version': [{ print: '1.0' }], run });
  model = await StubModelServer.start();
  program = Program.start({ home, env, dialogs: [{ path: sources }, { path: exported }] });
  page = await program.mainPage();
  await page.setViewportSize({ width: 1400, height: 880 });
});
afterAll(async () => {
  await program?.stop();
  await model?.close();
});

test('a book begins, and its writer connects a model when the assistant needs one', async () => {
  await button('新建作品').click();
  await page.locator('input:focus').waitFor();
  await page.keyboard.insertText(BOOK);
  await button('创建并开始写作').click();
  await page.locator('.cm-content:focus').waitFor();
  await page.getByRole('textbox', { name: '消息' }).fill('我想写一个守灯塔的老人。');
  await button('发送消息').click();
  await page.getByRole('alert').waitFor();

  await button('打开模型与助手设置中心').click();
  await button('立即添加').click();
  await page.getByLabel('名称').fill('书房的模型');
  await page.getByLabel('接口地址').fill(model.baseUrl);
  await page.getByLabel('API 密钥').fill('sk-novel');
  await button('获取模型列表').click();
  await page.getByRole('checkbox', { name: 'stub-large' }).waitFor();
  await button('测试连接并保存').click();
  await button('删除 书房的模型').waitFor();
  for (const slot of ['助手默认', '扩写默认']) await page.getByText(slot).waitFor();
  await button('用于创作助手').click();
  await button('用于正文扩写').click();
  await page.getByText('扩写默认').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
});

test('an outline is worked out in conversation, and put on the board', async () => {
  model.script.push({ thinking: '先定两章。', text: '先写两章：**借灯**、**点灯**。' });
  await ask('他为什么不点灯？', '先写两章：借灯、点灯。');
  await page.keyboard.press('Alt+b');
  await button('从大纲导入').click();
  await page.getByText('「大纲/」目录下暂无文档').waitFor();
  await page.keyboard.press('Alt+b');
  model.script.push(writes(OUTLINE), { text: '大纲写好了。' });
  await ask('写进大纲', '大纲写好了。');
  await page.getByRole('region', { name: '文件改动 大纲/第一卷/点灯.md' }).waitFor();

  await page.keyboard.press('Alt+b');
  await button('从大纲导入').click();
  await page.locator('.react-flow__node-stickyCard', { hasText: '点灯' }).waitFor();
  await expect.poll(() => JSON.parse(onDisk('.quilvane/board.json')).pages[0].edges.length).toBeGreaterThan(0);
  await page.keyboard.press('Alt+b');
});

test('chapters are written, one passage that grew is kept, another thrown away', async () => {
  await text().click();
  await page.keyboard.insertText('台风走后，没有来电。\n');
  await grow('写雨夜', KEPT);
  await page.getByRole('button', { name: /^保留/ }).click();
  await expect.poll(() => onDisk(CHAPTER)).toContain(KEPT);
  await page.keyboard.press('Control+End');
  await page.keyboard.press('Enter');
  await grow('写温伯', '温伯笑了。');
  await page.getByRole('button', { name: /^放弃/ }).click();
  await text().getByText('((写温伯))').waitFor();

  await page.getByRole('treeitem', { name: '第一卷' }).hover();
  await page.getByTitle('在「第一卷」中新增章节').click();
  await tab('第02章 新章节').waitFor();
  await page.locator('.cm-content:focus').waitFor();
  await page.keyboard.insertText('阿葵提着空灯去找温伯。');
  await expect.poll(() => onDisk(NEXT)).toContain('空灯');
});

test('the assistant checks a character against the text, changes his note, and the writer takes that back', async () => {
  // His note lies open beside the chapter, where each has half the width and still says that it is saved.
  await page.locator('.qv-entity-hint', { hasText: '温伯' }).click({ modifiers: ['Control'] });
  await tab('温伯').waitFor();
  await expect.poll(() => page.getByTitle('当前原稿已同步至磁盘').filter({ visible: true }).count()).toBe(2);
  const read = { toolCalls: [{ name: 'book_read_file', args: { path: KEEPER } }] };
  model.script.push(read, writes({ [KEEPER]: `${OUTLINE[KEEPER]}右膝有旧伤。\n` }), { text: '补上了他的旧伤。' });
  await ask('温伯和正文对得上吗？', '补上了他的旧伤。');
  const change = page.getByRole('region', { name: `文件改动 ${KEEPER}` }).last();
  expect(onDisk(KEEPER)).toContain('右膝');
  await page.locator('.cm-line', { hasText: '右膝有旧伤' }).waitFor();
  await change.getByRole('button', { name: '撤回' }).click();
  await change.getByText('已撤回').waitFor();
  expect(onDisk(KEEPER)).toBe(OUTLINE[KEEPER]);
  await page.locator('.cm-line', { hasText: '右膝有旧伤' }).waitFor({ state: 'detached' });
});

test('a folder of sources is mounted and quoted', async () => {
  await panel('参考书架与本地资料检索');
  await button('挂载本地参考书/资料文件夹').click();
  await button('引用到助手').click();
  await panel('AI 创作助手');
  model.script.push({ text: '剪成弧形。' });
  await ask('灯芯该怎么剪？', '剪成弧形。');
  expect(JSON.stringify(model.chats.at(-1)!.body)).toContain('火焰才不冒黑烟');
});

test('an agent tool goes on with the conversation', async () => {
  await page.getByRole('combobox', { name: '助手渠道' }).click();
  await page.getByRole('option', { name: /Claude/ }).click();
  await page.getByText(/发送消息将自动交接前序上下文/).waitFor();
  await ask('接着说', '我接着说。');
  expect(JSON.stringify(agent.calls())).toContain('剪成弧形');
});

test('the book is exported', async () => {
  await page.getByTitle('导出整书或分卷').click();
  const dialog = page.getByRole('dialog', { name: '导出作品' });
  await dialog.getByText('TXT 纯文本').click();
  await dialog.getByRole('button', { name: '选择保存位置并导出' }).click();
  await dialog.getByText(/^导出完成/).waitFor();
  const prose = readFileSync(exported, 'utf8');
  expect(prose).toContain(KEPT);
  expect(prose).toContain('阿葵提着空灯去找温伯。');
  expect(prose).not.toContain('写温伯');
  await page.keyboard.press('Escape');
});

test('who quits in the middle of an answer finds everything where it was', async () => {
  const piece = { type: 'content_block_delta', delta: { type: 'text_delta', text: '因为右膝' } };
  agent.play({ '--version': [{ print: '1.0' }], run: [{ line: piece }, { hang: true }] });
  await text().click();
  await page.keyboard.press('Control+End');
  await page.keyboard.insertText('天亮了。');
  await page.getByRole('textbox', { name: '消息' }).fill('他为什么不上塔？');
  await button('发送消息').click();
  await page.getByText('因为右膝').waitFor();
  await page.evaluate(() => void novelApi!.window.close());
  expect(await program.exitCode()).toBe(0);
  await agent.hasEnded();
  expect(onDisk(NEXT)).toMatch(/天亮了。$/);

  program = Program.start({ home, env });
  page = await program.mainPage();
  await page.setViewportSize({ width: 1400, height: 880 });
  await page.getByTitle(`打开《${BOOK}》`).click();
  await tab('第1章 新章节').waitFor();
  await tab('第02章 新章节').and(page.locator('[aria-selected=true]')).waitFor();
  await text().getByText('天亮了。').waitFor();
  await tab('温伯').waitFor();
  await page.locator('.reply', { hasText: '因为右膝' }).getByText('已中断').waitFor();
  await page.getByText('剪成弧形。').waitFor();
  expect(await page.getByRole('combobox', { name: '助手渠道' }).innerText()).toContain('Claude');
  await panel('参考书架与本地资料检索');
  await page.getByText('灯塔资料/煤油灯.md').waitFor();
  await page.keyboard.press('Alt+b');
  await page.locator('.react-flow__node-stickyCard', { hasText: '点灯' }).waitFor();
});
