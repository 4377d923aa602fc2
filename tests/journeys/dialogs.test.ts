import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { heardFrom } from './accessibility';
import { Program, type ProgramOptions } from './harness';

let program: Program;
let page: Page;

const onDisk = (relPath: string) => program.read(`退潮以后/${relPath}`);
const text = () => page.locator('.cm-content').innerText();

async function start(options: ProgramOptions): Promise<void> {
  program = Program.start(options);
  page = await program.mainPage();
  await page.getByText('退潮以后').first().click();
  await page.locator('.cm-content').waitFor();
}

async function jumpTo(typed: string, title: string): Promise<void> {
  await page.keyboard.press('Control+p');
  await page.keyboard.type(typed);
  await page.getByRole('option', { name: title, selected: true }).waitFor();
  await page.keyboard.press('Enter');
  await page.getByRole('tab', { name: title, selected: true }).waitFor();
}

beforeAll(() =>
  start({
    vault: { '退潮以后/人物/温伯.md': '灯塔看守', '退潮以后/正文/.keep': '' },
    settings: { autoSaveEnabled: false },
  }),
);
afterAll(() => program?.stop());

test('a chapter is created, found again and written in without the mouse, and its unsaved words outlive a power cut', async () => {
  await page.getByRole('button', { name: '关闭标签页 温伯' }).click();
  await page.getByRole('button', { name: '新建第一章开始写作' }).press('Enter');
  await expect.poll(() => page.evaluate(() => getSelection()?.toString())).toBe('新章节');
  await page.keyboard.type('第01章 借灯');
  await page.keyboard.press('Enter');
  await page.locator('.cm-content:focus').waitFor();
  await page.keyboard.type('火也行。');
  await page.keyboard.press('Control+s');
  await expect.poll(() => onDisk('正文/第01章 借灯.md')).toBe('火也行。');

  await jumpTo('温', '温伯');
  await jumpTo('1灯', '第01章 借灯');
  await page.locator('.cm-content:focus').waitFor();
  await page.keyboard.press('Control+End');
  await page.keyboard.type('她说。');
  const drafts = () => page.evaluate(() => window.novelApi!.drafts.listForWorkspace());
  await expect.poll(drafts, { timeout: 5000 }).toMatchObject({ data: [{ content: '火也行。她说。' }] });
  await program.kill();

  await start({ home: program.home });
  const question = { name: '检测到上次未保存草稿', description: /尚未写入原稿文件的草稿$/ };
  await page.getByRole('dialog', question).getByText('第01章 借灯.md · 7 字符').waitFor();
  await page.keyboard.press('Enter');
  await page.getByRole('status').getByText('已恢复 1 份未保存草稿').waitFor();
  expect(await text()).toBe('火也行。她说。');
  expect(onDisk('正文/第01章 借灯.md')).toBe('火也行。');
  await page.locator('.cm-content').click();
  const heard = await heardFrom(page);
  await page.keyboard.press('Control+s');
  await expect.poll(() => onDisk('正文/第01章 借灯.md')).toBe('火也行。她说。');
  await expect.poll(() => heard.jsonValue()).toEqual(['已保存']);
});
