import { readdirSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { lastingFolder } from '../temporary-folder';
import { Program } from './harness';

/** A writer who keeps several books in one folder and opens that folder. */
let program: Program;
let page: Page;

const row = (name: string) => page.getByRole('treeitem', { name });
const panelsOf = (book: string) => page.getByText(`《${book}》创作助手`).waitFor();

beforeAll(async () => {
  const home = lastingFolder();
  program = Program.start({
    home,
    vault: { '灯塔/正文/第1章.md': '守塔人醒了。', '渡口/正文/第1章.md': '船夫醒了。' },
    dialogs: [{ path: join(home, 'documents/书库') }],
  });
  page = await program.mainPage();
  await page.getByTitle('打开《渡口》').waitFor();
  await page.keyboard.press('Control+p');
  await page.getByRole('dialog').getByText('打开工作区文件夹').click();
});
afterAll(() => program?.stop());

test('who looks into another book in the tree and writes on is still in their own', async () => {
  await row('第1章').click();
  await page.getByText('守塔人醒了。').waitFor();
  await row('渡口').click();
  await panelsOf('渡口');
  // Whoever only makes room for it still looks at it, though the text gets the keys.
  await page.getByTitle('切换左侧目录栏').click();
  await page.locator('.cm-content:focus').waitFor();
  await panelsOf('渡口');
  await page.keyboard.type('雨');
  await panelsOf('灯塔');
  await page.keyboard.press('Backspace');
  await page.getByTitle('切换左侧目录栏').click();
  await row('渡口').click();
  await panelsOf('渡口');
  await page.getByText('守塔人醒了。').click();
  await panelsOf('灯塔');
});

test('a chapter of another book stays beside the text that is written', async () => {
  await row('渡口').click();
  await page.getByRole('button', { name: '双栏' }).click();
  await page.getByRole('combobox', { name: '选择右侧对照文档' }).click();
  await page.getByRole('option', { name: '第1章' }).click();
  await page.getByText('守塔人醒了。').click();
  await page.locator('.status').getByText('《灯塔》').waitFor();
  await page.getByText('船夫醒了。').waitFor();
  await page.getByRole('button', { name: '助手', exact: true }).click();
});

test('a book that is deleted on the shelf is gone from the library behind it, too', async () => {
  await row('渡口').click();
  await row('第1章').click();
  await page.getByText('船夫醒了。').waitFor();
  await page.getByRole('button', { name: '书架', exact: true }).click();
  await page.getByRole('button', { name: '《渡口》更多操作' }).click();
  await page.getByRole('menuitem', { name: '删除作品' }).click();
  await page.getByLabel('请输入书名').fill('渡口');
  await page.getByRole('button', { name: '移入回收站' }).click();
  await page.getByRole('tab', { name: '灯塔' }).click();
  await page.getByText('守塔人醒了。').waitFor();
  expect(await row('渡口').count()).toBe(0);
  expect(await page.getByRole('tab', { name: '第1章' }).count()).toBe(1);
});

test('who goes on writing while the file manager renames the folder of the book loses no word', async () => {
  await page.getByText('守塔人醒了。').click();
  await page.keyboard.press('Control+End');
  await page.keyboard.type('灯还亮着，');
  renameSync(join(program.vault, '灯塔'), join(program.vault, '灯塔二稿'));
  await page.keyboard.type('雾散了。');
  await panelsOf('灯塔二稿');
  await page.keyboard.type('船来了。');
  await expect.poll(() => program.read('灯塔二稿/正文/第1章.md')).toBe('守塔人醒了。灯还亮着，雾散了。船来了。');
  expect(readdirSync(program.vault)).toEqual(['灯塔二稿']);
});
