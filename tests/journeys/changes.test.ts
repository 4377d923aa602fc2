/*
 * Lets the assistant change files of a book and checks how the writer sees, undoes and copies the
 * result. Stubs stand at the far end: a model server that plays scripted answers and, for the last
 * test, an agent installed as a command. All tests share one program and one conversation, so
 * later ones rely on answers that are already in the list. A question takes as many entries from
 * the script as the model is called, here a tool call and then the closing words, so the script is
 * filled before asking.
 */
import { rmSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { installAgent } from '../agents/install';
import { StubModelServer } from '../stub-model-server';
import { lastingFolder } from '../temporary-folder';
import { seriousFaults } from './accessibility';
import { Program } from './harness';

const NOTE = '人物/温伯.md';
const BEFORE = '右手虎口有灯油烫的疤。\n右膝有旧伤。\n';
const AFTER = '右手虎口有灯油烫的疤。\n右膝有旧伤，上不了北礁灯的台阶，从不对人说。\n卷三由阿葵点破。\n';

const tools = lastingFolder();
let model: StubModelServer;
let program: Program;
let page: Page;

const button = (name: string) => page.getByRole('button', { name, exact: true });
const note = () => program.read(`退潮以后/${NOTE}`);
/**
 * Counts the changes of this one file from the top of the conversation, so 0 is the oldest.
 */
const card = (at: number) => page.getByRole('region', { name: `文件改动 ${NOTE}` }).nth(at);
const shot = async (name: string) => {
  // Pictures are taken only when SHOTS names a folder. Otherwise this does nothing.
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/${name}.png` });
};

async function ask(text: string): Promise<void> {
  await page.getByRole('textbox', { name: '消息' }).fill(text);
  await button('发送消息').click();
}

beforeAll(async () => {
  // The agent has to be in its folder before the program starts. That folder stands first in the
  // PATH, so this command is found before another of the same name.
  installAgent(tools, 'gemini', {}, 'protocol-agent.mjs');
  model = await StubModelServer.start();
  program = Program.start({
    vault: { '退潮以后/正文/第12章 借灯.md': '“我不点灯。”\n', [`退潮以后/${NOTE}`]: BEFORE },
    env: { PATH: `${tools}:${process.env.PATH}` },
  });
  page = await program.mainPage();
  await page.setViewportSize({ width: 1400, height: 880 });
  await page.evaluate(async (connection) => {
    await novelApi!.settings.saveApiConnection({ ...connection, applyTo: 'both' });
  }, model.connection);
  await page.getByText('退潮以后').first().click();
  await page.locator('.cm-content').waitFor();
});
afterAll(async () => {
  await program?.stop();
  await model?.close();
  // Removed last, as the agent is started from this folder.
  rmSync(tools, { recursive: true, force: true });
});

test('the writer sees what was changed, compares it beside the chapter, and takes it back', async () => {
  const write = (content: string) => ({ toolCalls: [{ name: 'book_write_file', args: { path: NOTE, content } }] });
  model.script.push({ thinking: '只缺一笔。', ...write(AFTER) }, { text: '补好了。' });
  await ask('温伯为什么不上塔？对不上就补进去。');
  await page.getByText('补好了。').waitFor();
  await button('复制回复').waitFor();
  expect(note()).toBe(AFTER);
  // Only what was put into an existing line is marked. The second line keeps 右膝有旧伤 and its full
  // stop and gains the words between them. The third line is new as a whole and has no mark.
  await expect.poll(() => card(0).locator('mark').allTextContents()).toEqual(['，上不了北礁灯的台阶，从不对人说']);
  await button('已思考 · 执行 1 步').click();
  await page.getByText('写入设定文件').waitFor();
  await shot('change');
  expect(await seriousFaults(page)).toEqual([]);

  await button('双栏').click();
  await page.getByRole('combobox', { name: '选择右侧对照文档' }).click();
  // The changed document now stands beside the chapter, and stays open while the file under it is
  // rewritten and restored.
  await page.getByRole('option', { name: '温伯' }).click();
  await page.getByText('卷三由阿葵点破。').waitFor();
  await button('助手').click();

  model.script.push(write('另一个人。\n'), { text: '重写了。' });
  await ask('重写他');
  await page.getByText('重写了。').waitFor();
  // The words of the answer can appear before its change may be taken back, so this waits for the
  // button.
  await expect.poll(() => card(1).getByRole('button', { name: '撤回' }).isEnabled()).toBe(true);
  // The older change lies under a newer one, so the program asks first. Cancelling must leave the
  // file as the newer change made it.
  await card(0).getByRole('button', { name: '撤回' }).click();
  await page.getByText('该文件在此之后还有 1 次修改，将按逆序一并撤回？').waitFor();
  await shot('change-ask');
  await button('取消').click();
  expect(note()).toBe('另一个人。\n');
  // The second press must not take back the older change as well: the file goes back one step, to
  // AFTER and not to BEFORE.
  await card(1).getByRole('button', { name: '撤回' }).dblclick();
  await card(1).getByText('已撤回').waitFor();
  expect(note()).toBe(AFTER);
  // Nothing newer stands above this change any more, so it is undone without a question.
  await card(0).getByRole('button', { name: '撤回' }).click();
  await card(0).getByText('已撤回').waitFor();
  expect(note()).toBe(BEFORE);
  // The next question follows.
  await page.getByRole('textbox', { name: '消息' }).and(page.locator(':focus')).waitFor();
  await shot('change-undone');
  // Joined into one text, so that a failure shows what the alert said.
  expect((await page.getByRole('alert').allTextContents()).join('')).toBe('');
  expect(await seriousFaults(page)).toEqual([]);

  await card(0).getByRole('button', { name: NOTE }).click();
  await page.getByRole('tab', { name: '温伯' }).waitFor();
});

test('what the assistant says stays in view, however much it has changed', async () => {
  // Forty lines in each of three files make an answer far taller than the list, which could push
  // the closing words out of view.
  const args = { content: '他记得那盏灯。\n'.repeat(40) };
  const toolCalls = ['一', '二', '三'].map((name) => ({
    name: 'book_write_file',
    args: { ...args, path: `设定/${name}.md` },
  }));
  model.script.push({ toolCalls }, { text: '你要先看哪一份？' });
  await ask('都写长一点');
  const said = page.getByText('你要先看哪一份？');
  await said.waitFor();
  await button('发送消息').waitFor();
  const isSeen = () =>
    said.evaluate((text) => {
      const { top, bottom } = text.getBoundingClientRect();
      const list = text.closest('.timeline')!.getBoundingClientRect();
      // Both edges have to be inside the list. A line that is cut off does not count as seen.
      return top >= list.top && bottom <= list.bottom;
    });
  await expect.poll(isSeen).toBe(true);
  expect(await button('回到最新').count()).toBe(0);
});

test('whoever opens the card box from an answer searches there with the next words', async () => {
  model.script.push({ toolCalls: [{ name: 'card_create', args: { title: '灯' } }] }, { text: '记好了。' });
  await ask('记一张');
  await page.getByTitle('打开卡片盒').click();
  await page.getByRole('textbox', { name: '搜索卡片' }).and(page.locator(':focus')).waitFor();
  await button('助手').click();
});

test('whoever copies the whole conversation does not have the open document with it', async () => {
  await page.getByText('你要先看哪一份？').click();
  await page.keyboard.press('ControlOrMeta+a');
  // The second argument accepts a node that is selected only in part, so even a few words of the
  // open document would be noticed.
  const isSelected = (selector: string) =>
    page.evaluate((each) => getSelection()!.containsNode(document.querySelector(each)!, true), selector);
  expect([await isSelected('.timeline article'), await isSelected('.cm-content')]).toEqual([true, false]);
});

test('an agent asks for permission, and gets the answer of the writer', async () => {
  await page.evaluate(async () => {
    // From here the assistant's questions go to the installed agent and no longer to the model
    // server.
    const target = { kind: 'external-cli', cliInstanceId: 'gemini', modelId: '__cli_default__' } as const;
    await novelApi!.settings.setChannelTarget({ slot: 'assistant', target });
  });
  await ask('查一查');
  const prompt = page.getByRole('alertdialog', { name: 'Agent 权限确认' });
  await prompt.getByText('工具权限请求：Look it up').waitFor();
  await shot('permission');
  expect(await seriousFaults(page)).toEqual([]);
  await prompt.getByRole('button', { name: '允许一次' }).click();
  // The agent's answer names the choice that reached it, which proves that the press was passed on
  // and did more than close the dialog.
  await page.getByText(/^selected yes: /).waitFor();
  expect(await prompt.count()).toBe(0);
});
