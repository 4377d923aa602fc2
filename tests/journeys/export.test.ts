import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { lastingFolder } from '../temporary-folder';
import { Program } from './harness';

let program: Program;
let target: string;
beforeAll(() => {
  const home = lastingFolder();
  target = join(home, '渡口.txt');
  program = Program.start({ home, dialogs: [{ path: target }] });
});
afterAll(() => program?.stop());

test('unsaved chapters are saved before the chosen volumes are exported', async () => {
  const shelf = await program.mainPage();
  await shelf.evaluate(() => window.novelApi!.settings.updateApp({ autoSaveEnabled: false }));
  const page = await program.openBook('渡口', [
    ['正文/上卷/第1章.md', '雪落了一夜。'],
    ['正文/下卷/第2章.md', '灯亮了。'],
  ]);
  await page.locator('.cm-content').click();
  await page.keyboard.press('ControlOrMeta+Home');
  await page.keyboard.type('天亮以前，');

  await page.getByTitle('导出整书或分卷').click();
  const dialog = page.getByRole('dialog', { name: '导出作品' });
  await dialog.getByText('共 2 章').waitFor();
  await dialog.getByText('TXT 纯文本').click();
  await dialog.getByLabel('整书导出').uncheck();
  await dialog.getByLabel('下卷').uncheck();
  await dialog.getByText('共 1 章').waitFor();
  await dialog.getByRole('button', { name: '选择保存位置并导出' }).click();
  await dialog.getByRole('button', { name: '保存全部并导出' }).click();
  await dialog.getByText('导出完成：1 卷 / 1 章').waitFor();
  const text = readFileSync(target, 'utf8');
  expect(text).toContain('天亮以前，雪落了一夜。');
  expect(text).not.toContain('灯亮了');

  // The way to the tree is there also when the bookshelf was in view.
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: '书架', exact: true }).click();
  await page.keyboard.press('Control+p');
  await page.getByRole('combobox', { name: '全局命令与文件跳转' }).fill('导出整书');
  await page.keyboard.press('Enter');
  await dialog.getByRole('button', { name: '调整章节排序' }).click();
  await page.getByRole('treeitem', { name: '第1章' }).waitFor();
});
