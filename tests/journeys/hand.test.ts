import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Program } from './harness';

/** Every test writes as a writer does: by pointer and keys, and what it proves is in the files. */
const FIRST = '退潮以后/正文/第01章 借灯.md';
const SECOND = '退潮以后/正文/第02章 渡口.md';
const THIRD = '退潮以后/正文/第03章 归人.md';

let program: Program;
let page: Page;
const row = (name: string) => page.getByRole('treeitem', { name });
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const type = (text: string) => page.keyboard.insertText(text);
const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key);
};
const caretIsInText = () => page.locator('.cm-content:focus').waitFor();
const saved = (relPath: string, text: string) =>
  expect.poll(() => program.read(relPath), { timeout: 10_000 }).toBe(text);

async function start(home?: string, settings?: object): Promise<void> {
  const vault = {
    [FIRST]: '温伯坐在门槛上。\n',
    [SECOND]: '渡口没有船。\n',
    [THIRD]: '灯亮了。\n',
  };
  program = Program.start(home ? { home, settings } : { vault, settings });
  page = await program.mainPage();
  await page.setViewportSize({ width: 1400, height: 880 });
  await page.getByText('退潮以后').first().click();
  await page.locator('.cm-content').waitFor();
}
beforeAll(() => start());
afterAll(() => program?.stop());

test('whoever opens a chapter from the tree or a search hit writes in it', async () => {
  await row('第02章 渡口').click();
  await page.getByRole('tab', { name: '第02章 渡口', selected: true }).waitFor();
  await caretIsInText();
  await press('Control+Home', 'Delete');
  await type('古');
  await saved(SECOND, '古口没有船。\n');

  await page.getByRole('tree').focus();
  await press('ArrowDown', 'Enter');
  await page.getByRole('tab', { name: '第03章 归人', selected: true }).waitFor();
  await caretIsInText();
  await press('Control+Home');
  await type('门前的');
  await saved(THIRD, '门前的灯亮了。\n');

  await page.getByPlaceholder('搜索本书…').fill('门槛');
  await button(/温伯坐在门槛上/).click();
  await page.getByRole('tab', { name: '第01章 借灯', selected: true }).waitFor();
  await caretIsInText();
  await press('Control+Home');
  await type('夜里，');
  await saved(FIRST, '夜里，温伯坐在门槛上。\n');
  await button('清空本书搜索').click();
});

test('a new note is written in at once, and the chapter goes on behind the name', async () => {
  const line = page.locator('.cm-line').first();
  await line.click();
  await press('Home', 'ArrowRight', 'ArrowRight', 'ArrowRight', 'Shift+ArrowRight', 'Shift+ArrowRight', 'ContextMenu');
  await page.getByRole('menuitem', { name: '新建人物' }).click();
  await page.locator('dialog .cm-content:focus').waitFor();
  await type('守灯人');
  // The first Escape after a key may belong to the list of notes that could have opened.
  await expect
    .poll(async () => {
      await press('Escape');
      return page.locator('dialog').count();
    })
    .toBe(0);
  await caretIsInText();
  await type('老人');
  await saved(FIRST, '夜里，温伯老人坐在门槛上。\n');
  expect(program.read('退潮以后/人物/温伯.md')).toContain('- 身份：守灯人\n');
});

test('after the note of a hint the text goes on behind the passage', async () => {
  await page.locator('.cm-line').first().click();
  await press('Home', 'Shift+ArrowRight', 'Shift+ArrowRight', 'ContextMenu');
  await page.getByRole('menuitem', { name: '标记伏笔' }).click();
  await page.getByLabel('伏笔备注').and(page.locator(':focus')).waitFor();
  await type('为什么是夜里');
  await press('Enter');
  await caretIsInText();
  await type('的风里');
  await saved(FIRST, '夜里的风里，温伯老人坐在门槛上。\n');
});

test('undoing never makes a text that did not exist, whoever changed the chapter', async () => {
  const written = program.read(SECOND);
  await row('第02章 渡口').click();
  await caretIsInText();
  await press('Control+End');
  await type('天亮以前。');
  await press('Control+s');
  await saved(SECOND, `${written}天亮以前。`);
  await press('Control+a');
  await type('另起一稿。');
  await press('Control+s');
  await saved(SECOND, '另起一稿。');
  await button('历史快照').click();
  const drawer = page.getByRole('complementary', { name: '本章历史快照' });
  await drawer.locator('.version').nth(1).click();
  await drawer.getByRole('button', { name: '恢复此版本' }).click();
  await saved(SECOND, `${written}天亮以前。`);
  await press('Escape');
  await caretIsInText();
  await press('Control+z');
  await saved(SECOND, '另起一稿。');
  await press('Control+z');
  await saved(SECOND, `${written}天亮以前。`);

  writeFileSync(join(program.vault, SECOND), '别处写的全文。');
  await page.locator('.cm-line', { hasText: '别处写的全文。' }).waitFor();
  await press('Control+z', 'Control+z', 'Control+End');
  await type('我再写。');
  await expect.poll(() => program.read(SECOND), { timeout: 10_000 }).toMatch(/我再写。/);
  expect(program.read(SECOND).replace('我再写。', '')).toBe('别处写的全文。');
});

test('who gets unsaved words back after a power cut goes on behind them', async () => {
  await program.kill();
  await start(program.home, { settingsSchemaVersion: 2, autoSaveEnabled: false });
  await row('第03章 归人').click();
  await caretIsInText();
  await press('Control+Home', 'End');
  await type('她没有回头。');
  const drafts = () => page.evaluate(() => window.novelApi!.drafts.listForWorkspace());
  await expect.poll(drafts, { timeout: 5000 }).toMatchObject({ data: [{ relPath: expect.stringContaining('归人') }] });
  await program.kill();
  await start(program.home, { settingsSchemaVersion: 2, autoSaveEnabled: false });
  await button('恢复全部草稿').click();
  await page.getByText('已恢复 1 份未保存草稿').first().waitFor();
  await caretIsInText();
  await type('雪停了。');
  await press('Control+s');
  await saved(THIRD, '门前的灯亮了。她没有回头。雪停了。\n');
});
