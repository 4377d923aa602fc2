import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { answered } from '../answered';
import { lastingFolder } from '../temporary-folder';
import { Program } from './harness';

const FILES = join(import.meta.dirname, 'files');
/** "第一章 渡口", a line break, and "摆渡人在雾里点起灯笼。", as an old editor saved it. */
const GBK_NOVEL = Buffer.from('b5dad2bbd5c220b6c9bfda0d0ab0dab6c9c8cbd4daceedc0efb5e3c6f0b5c6c1fda1a3', 'hex');

let program: Program;
let page: Page;
let notes: string;
let book: string;

beforeAll(async () => {
  const home = lastingFolder();
  notes = join(home, '笔记');
  mkdirSync(notes);
  // The first was written by LibreOffice, the second by pandoc.
  copyFileSync(join(FILES, 'notes.docx'), join(notes, '造境手记.docx'));
  copyFileSync(join(FILES, 'novel.epub'), join(home, '雪城旧事.epub'));
  writeFileSync(join(home, '雾渡.txt'), GBK_NOVEL);
  program = Program.start({ home, dialogs: [{ path: notes }], vault: { '渡口/正文/第1章.md': '雪落了一夜。' } });
  book = join(program.vault, '渡口');
  page = await program.mainPage();
});
afterAll(() => program?.stop());

const search = async (query: string) =>
  answered(await page.evaluate((request) => window.novelApi!.kb.search(request), { query, bookKey: book })).hits;

test('a mounted folder is searched for the books that it is switched on for, and its changes are found', async () => {
  const picked = answered(
    await page.evaluate((bookKey) => window.novelApi!.kb.pickAndAddMount({ bookKey, enableForBook: false }), book),
  );
  expect(picked.mount).toMatchObject({ name: '笔记', docCount: 1, lastError: null });
  expect(await search('留白')).toEqual([]);

  await page.getByRole('button', { name: '《渡口》更多操作' }).click();
  await page.getByRole('menuitem', { name: '挂载知识库…' }).click();
  const popover = page.getByRole('dialog', { name: '挂载知识库' });
  // It is checked once the choice is saved.
  await popover.getByLabel('笔记').click();
  await expect.poll(() => popover.getByLabel('笔记').isChecked()).toBe(true);
  await popover.getByRole('button', { name: '完成' }).click();

  const [hit] = await search('爐火的描寫');
  expect(hit).toMatchObject({ title: '造境手记', chapterTitle: '留白', paragraphStart: 3 });
  const place = { docId: hit!.docId, bookKey: book, startIdx: 4, endIdx: 4, beforeCount: 0, afterCount: 0 };
  const range = answered(await page.evaluate((request) => window.novelApi!.kb.readRange(request), place));
  expect(range.paragraphs).toEqual([{ ordinal: 4, chapterTitle: '留白', text: '人物不说出口的话，\n让炉火替他说。' }]);

  writeFileSync(join(notes, '声音.md'), '写风先写铃铛。');
  await expect.poll(async () => (await search('铃铛')).length, { timeout: 20_000 }).toBe(1);
});

test('the keyboard alone chooses what the book uses', async () => {
  await page.getByTitle('打开《渡口》').click();
  await page.getByRole('button', { name: '参考书架' }).click();
  const opener = page.getByRole('button', { name: '选择本书资料库' });
  const picker = page.getByRole('dialog', { name: '选择本书挂载的知识库' });
  await opener.press('Enter');
  await picker.getByLabel('笔记').waitFor();
  const next = async (control: Locator) => {
    await page.keyboard.press('Tab');
    await expect.poll(() => control.evaluate((element) => element === document.activeElement)).toBe(true);
  };
  await next(picker.getByRole('button', { name: '关闭知识库挂载浮层' }));
  await next(picker.getByLabel('笔记'));
  await page.keyboard.press('Space');
  await expect.poll(() => picker.getByLabel('笔记').isChecked()).toBe(false);
  await next(picker.getByRole('button', { name: '去设置中心管理资源池' }));
  await next(picker.getByRole('button', { name: '完成' }));
  // It would lie over what comes next.
  await next(page.getByRole('textbox', { name: '搜索参考书架' }));
  await picker.waitFor({ state: 'detached' });
});

test('imported works are found and read in their places', async () => {
  for (const [file, query, chapterTitle, text] of [
    ['雪城旧事.epub', '不能回头', '第二章 渡口', '摆渡人说：“过了落霞渡，就不能回头。”'],
    ['雾渡.txt', '點起燈籠', '第一章 渡口', '摆渡人在雾里点起灯笼。'],
  ] as const) {
    answered(await page.evaluate((path) => window.novelApi!.reference.importFile(path), join(program.home, file)));
    const { hits } = answered(await page.evaluate((query) => window.novelApi!.reference.search({ query }), query));
    expect(hits[0]).toMatchObject({ chapterTitle, workTitle: file.split('.')[0] });
    const { volumeId, startOrdinal, endOrdinal } = hits[0]!;
    const place = { volumeId, startOrdinal, endOrdinal };
    const range = answered(await page.evaluate((request) => window.novelApi!.reference.readRange(request), place));
    expect(range.paragraphs.map((paragraph) => paragraph.text)).toContain(text);
  }
});
