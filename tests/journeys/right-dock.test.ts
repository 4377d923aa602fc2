import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { seriousFaults } from './accessibility';
import { Program } from './harness';

let program: Program;
let page: Page;

const button = (name: string) => page.getByRole('button', { name, exact: true });
const onDisk = (path: string) => program.read(`退潮以后/${path}`);
const dock = () => page.getByLabel('右侧多功能工作区');
const cards = () => JSON.parse(onDisk('.quilvane/cards.json')).cards;

beforeAll(async () => {
  program = Program.start({
    vault: { '退潮以后/正文/第01章 借灯.md': '台风走后。\n', '退潮以后/人物/温伯.md': '守灯塔的老人。\n' },
  });
  page = await program.mainPage();
  await page.setViewportSize({ width: 1400, height: 880 });
  await page.getByText('退潮以后').first().click();
  await page.locator('.cm-content').waitFor();
});
afterAll(() => program?.stop());

test("the book's memory and its log open in a book that came without them", async () => {
  await button('本书记忆').dblclick();
  await page.getByText('本书创作记忆').waitFor();
  await button('创作日志').click();
  await page.locator('.cm-content:focus', { hasText: '创作日志' }).waitFor();
  expect(onDisk('创作日志.md')).toMatch(/^# 创作日志/);
  expect((await page.getByRole('alert').allTextContents()).join('')).toBe('');
});

test('a card is written with other panels in between, and becomes a document', async () => {
  await button('卡片').click();
  await button('新建卡片').click();
  await page.keyboard.type('潮汐');
  await page.getByRole('radio', { name: '浅蓝' }).click();
  await page.keyboard.type('表');
  await page.getByLabel('卡片正文').fill('初三 高潮 21:10');
  await button('双栏').click();
  await button('卡片').click();
  await button('保存卡片').click();
  await expect.poll(cards).toMatchObject([{ title: '潮汐表', content: '初三 高潮 21:10', color: 'blue' }]);

  await page.getByRole('heading', { name: '潮汐表' }).dblclick();
  await page.getByLabel('卡片标题').and(page.locator(':focus')).waitFor();
  await page.keyboard.press('Escape');
  // The next keys are not for the chapter.
  await dock().locator(':focus').waitFor();

  await page.getByRole('heading', { name: '潮汐表' }).dblclick();
  await page.getByRole('dialog', { name: '卡片详情精修' }).waitFor();
  await page.getByLabel('卡片正文').fill('初三 高潮 21:10，低潮 03:26');
  await page.mouse.click(5, 5);
  await button('保存并关闭').and(page.locator(':focus')).waitFor();
  await button('取消').last().click();
  await button('导出为文档 (.md)').click();
  await button('确认导出').click();
  await page.getByRole('tab', { name: '潮汐表' }).waitFor();
  expect(onDisk('大纲/潮汐表.md')).toContain('低潮 03:26');
  expect(cards()).toMatchObject([{ origin: { kind: 'doc-whole', relPath: '大纲/潮汐表.md' } }]);
  expect(await seriousFaults(page)).toEqual([]);

  await page.getByRole('tab', { name: '创作日志' }).click();
  await page.getByTitle('点击跳转到来源位置').click();
  await page.getByRole('tab', { name: '潮汐表', selected: true }).waitFor();

  await page.getByRole('group', { name: '潮汐表' }).getByLabel('卡片更多操作').click();
  await page.getByRole('menuitem', { name: '删除卡片' }).click();
  await button('确认删除').click();
  await expect.poll(cards).toEqual([]);
});

test('a second document is written beside the text, and saved when it is left', async () => {
  await button('双栏').click();
  await page.getByRole('combobox', { name: '选择右侧对照文档' }).click();
  await page.getByRole('option', { name: '温伯' }).click();
  // The writer looks at it and goes on with the chapter, or else clicks it.
  await page.locator('.cm-content:focus').waitFor();
  await dock().locator('.cm-content').click();
  await page.keyboard.press('Control+Home');
  await page.keyboard.type('温伯，');
  await button('卡片').click();
  await expect.poll(() => onDisk('人物/温伯.md')).toBe('温伯，守灯塔的老人。\n');

  await page.getByTitle('左右拖拽调节右侧栏宽度').hover();
  await page.mouse.down();
  await page.mouse.move(1300, 300);
  await page.mouse.up();
  await button('展开右侧辅助栏').click();
  await dock().getByLabel('随书卡片盒').waitFor();
  // From the bookshelf it leads back to the book.
  await button('书架').click();
  await page.keyboard.press('Control+p');
  await page.getByRole('combobox', { name: '全局命令与文件跳转' }).fill('新建 AI');
  await page.keyboard.press('Enter');
  await dock().getByLabel('消息', { exact: true }).and(page.locator(':focus')).waitFor();
  for (const leave of [() => page.keyboard.press('F11'), () => button('书架').click()]) {
    await leave();
    await page.keyboard.press('Control+Shift+K');
    await dock().getByLabel('搜索参考书架').and(page.locator(':focus')).waitFor();
  }
});

test('a note is written in its dialog, then in the dock, and is saved each time that it is left', async () => {
  await page.getByRole('treeitem', { name: /^人物 \d+ 项$/ }).click();
  await page.getByRole('treeitem', { name: '温伯' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: '弹窗查看 / 收到侧栏' }).click();
  await page.getByRole('dialog').locator('.cm-content').click();
  await page.keyboard.press('Control+End');
  await page.keyboard.type('左手缺一指。');
  await button('收到侧栏').click();
  await page.locator('.cm-content:focus').waitFor();
  await expect.poll(() => onDisk('人物/温伯.md')).toContain('左手缺一指。');

  await dock().locator('.cm-content').click();
  await page.keyboard.press('Control+End');
  await page.keyboard.type('不喝酒。');
  await page.getByTitle('关闭侧栏停靠资料').click();
  await expect.poll(() => onDisk('人物/温伯.md')).toContain('不喝酒。');
  await expect.poll(() => button('助手').getAttribute('aria-pressed')).toBe('true');
});
