/*
 * Follows one book from the empty shelf through its first sentence and a new cover into the trash.
 * It is a single journey in one program, where each step needs the state that the last one left.
 * What the page shows is checked against the book's folder on the disk.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Program } from './harness';

let program: Program;
let page: Page;

beforeAll(async () => {
  // Started without a vault, which gives the empty shelf that the journey begins with.
  program = Program.start();
  page = await program.mainPage();
});
afterAll(() => program?.stop());

const button = (name: string) => page.getByRole('button', { name, exact: true });
async function choose(entry: string) {
  await button('《星海微尘》更多操作').click();
  // Many click twice by habit. The dialog that opens must stay.
  await page.getByRole('menuitem', { name: entry }).dblclick();
}

test('from the empty shelf to the first sentence in two clicks, into another cover, and into the trash', async () => {
  const book = join(program.documents, '岫檀铃书库/星海微尘');

  await page.getByText('书架还是空的').waitFor();
  await button('新建作品').click();
  await page.locator('input:focus').waitFor();
  await page.keyboard.type('星海/微尘');
  await page.keyboard.press('Enter');
  await page.getByText('作品名称包含非法字符或路径分隔符').waitFor();
  // Selects the refused name, so that the next one replaces it.
  await page.keyboard.press('ControlOrMeta+a');
  await page.keyboard.type('星海微尘');
  await button('创建并开始写作').click();
  await page.locator('.cm-content:focus').waitFor();
  await page.keyboard.type('潮水退去以后，礁石上只剩下一盏灯。');
  const chapter = join(book, '正文/第一卷/第1章 新章节.md');
  // The sentence is saved some time after the typing, so the file is read again until it ends with
  // it.
  await program.until('saved sentence', () =>
    readFileSync(chapter, 'utf8').endsWith('潮水退去以后，礁石上只剩下一盏灯。'),
  );

  await page.getByTitle('快捷双栏对照阅读与编辑').click();
  await page.getByLabel('选择右侧对照文档').click();
  await page.getByRole('option').first().click();
  await page.locator('.sheet.is-secondary .cm-content').waitFor();

  await button('书架').click();
  // Punctuation counts: 15 characters, a comma and a full stop make 17.
  await page.getByText('17 字 · 写作中').waitFor();
  await choose('更换封面');
  await button('沙海新月').click();
  await page.getByRole('main').getByText('已将《星海微尘》封面设为「沙海新月」').waitFor();
  expect(await page.getByRole('img', { name: '星海微尘' }).getAttribute('src')).toContain('poster-08');
  expect(JSON.parse(readFileSync(join(book, '.quilvane/book.json'), 'utf8')).coverPresetId).toBe('poster-08');

  await choose('删除作品');
  const title = page.getByLabel('请输入书名「星海微尘」确认');
  await title.fill('星海');
  // Part of the title is not enough to unlock the button.
  expect(await button('移入回收站').isDisabled()).toBe(true);
  await title.fill('星海微尘');
  await title.press('Enter');
  await page.getByText('书架还是空的').waitFor();
  // Nobody asks any more for the document beside the chapter.
  expect(await page.getByRole('alert').count()).toBe(0);
  expect(existsSync(book)).toBe(false);
  // The folder has moved whole: it is gone from the library, and its chapters lie in the trash.
  expect(existsSync(join(program.home, 'data/Trash/files/星海微尘/正文'))).toBe(true);
});
