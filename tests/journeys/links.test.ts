import { readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { seriousFaults } from './accessibility';
import { Program } from './harness';

const CHAPTER = '退潮以后/正文/第1章 借灯.md';
const LONG_AGO = '海在很远的地方翻了个身。\n'.repeat(80);

let program: Program;
let page: Page;
const tab = (name: string) => page.getByRole('tab', { name, exact: true });
const start = () => program.read(CHAPTER).slice(0, 120);
const focused = () => page.evaluate(() => document.activeElement?.textContent);
const saved = (part: string) => expect.poll(start, { timeout: 10_000 }).toContain(part);

beforeAll(async () => {
  program = Program.start({
    vault: {
      [CHAPTER]: `温伯坐在门槛上。温伯没有起身。\n他摸出一把铜钥匙。\n${LONG_AGO}`,
      '退潮以后/人物/温伯.md': '# 温伯\n\n最后一任守灯人<img src=x>，只借火。\n',
      '退潮以后/设定/北礁灯塔.md': '# 北礁灯塔\n',
    },
  });
  page = await program.mainPage();
  await page.setViewportSize({ width: 1400, height: 880 });
  await page.getByText('退潮以后').first().click();
});
afterAll(() => program?.stop());

test('a name is marked at its first mention, shows its card and opens its note', async () => {
  const mention = page.locator('.qv-entity-hint');
  await mention.hover();
  const card = page.getByRole('dialog', { name: '设定预览：温伯' });
  await card.getByText('最后一任守灯人').waitFor();
  expect(await mention.count()).toBe(1);
  expect(await card.locator('img').count()).toBe(0);
  await card.getByRole('button', { name: '打开设定卡' }).click();
  await tab('温伯').and(page.locator('[aria-selected=true]')).waitFor();
  await expect.poll(focused).toContain('最后一任守灯人');
  await tab('第1章 借灯').click();
});

test('a card makes way for the words that are typed', async () => {
  await page.locator('.cm-line', { hasText: '铜钥匙' }).click();
  await page.locator('.qv-entity-hint').hover();
  const card = page.getByRole('dialog', { name: '设定预览：温伯' });
  await card.waitFor();
  await page.keyboard.type('a');
  await card.waitFor({ state: 'hidden' });
  await page.keyboard.press('Backspace');
});

test('a link is completed, saved, counted and opened', async () => {
  await page.locator('.cm-line', { hasText: '铜钥匙' }).click();
  await page.keyboard.press('End');
  await page.keyboard.type('[[');
  const session = await page.context().newCDPSession(page);
  for (const text of ['d', 'deng', 'dengta']) {
    await session.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  }
  await session.send('Input.insertText', { text: '灯塔' });
  await page.getByRole('option', { name: /北礁灯塔/ }).click();
  await saved('铜钥匙。[[设定/北礁灯塔|北礁灯塔]]\n');
  await page.getByRole('button', { name: '双链关联 出链 2 入链 0' }).click();
  await page.getByRole('button', { name: '定位到本文第 1 行' }).click();
  await page.locator('.qv-cm-wikilink', { hasText: '北礁灯塔' }).click();
  await tab('北礁灯塔').and(page.locator('[aria-selected=true]')).waitFor();
  await tab('第1章 借灯').click();
});

test('the menu over the text opens, acts and goes by the keyboard, which then writes again', async () => {
  await page.locator('.cm-line', { hasText: '铜钥匙' }).click({ position: { x: 60, y: 12 } });
  await page.keyboard.press('Shift+Home');
  await page.keyboard.press('ContextMenu');
  await expect.poll(focused).toMatch(/^剪切/);
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await page.getByText('已复制选中内容').waitFor();
  expect(await focused()).toContain('温伯坐在门槛上');
});

test('a passage is coloured and planted as a hint, and the ledger leads back to it', async () => {
  const passage = page.locator('.cm-line', { hasText: '铜钥匙' });
  await passage.click({ position: { x: 60, y: 12 } });
  await page.keyboard.press('Home');
  await page.keyboard.press('Shift+End');
  await passage.click({ position: { x: 60, y: 12 }, button: 'right' });
  await page.getByRole('menuitem', { name: '绿色标记' }).click();
  await saved('<span data-qv-color="green">他摸出');
  expect(await seriousFaults(page)).toEqual([]);
  await page.getByRole('menuitem', { name: '标记伏笔' }).click();
  await page.keyboard.type('红线是母亲的手法');
  expect(await seriousFaults(page)).toEqual([]);
  await page.keyboard.press('Enter');
  await page.locator('.qv-foreshadow-anchor').first().waitFor();

  await page.keyboard.press('Control+End');
  await expect.poll(() => page.locator('.qv-foreshadow-anchor').count()).toBe(0);
  await tab('温伯').click();
  await page.getByRole('button', { name: '伏笔', exact: true }).click();
  await page.getByRole('tab', { name: '待回收 (1)' }).waitFor();
  await page.getByText('红线是母亲的手法').click();
  await tab('第1章 借灯').and(page.locator('[aria-selected=true]')).waitFor();
  await page.locator('.cm-line .qv-foreshadow-anchor').first().waitFor();
  await page.getByTitle('标为已回收').press('Enter');
  // The button is gone. The next key is for the ledger, not for the chapter.
  await page.getByRole('tab', { name: '待回收 (0)' }).and(page.locator(':focus')).waitFor();
  await page.getByRole('tab', { name: '已回收 (1)' }).click();
  await page.getByText('回收于：第1章 借灯').waitFor();

  await page.locator('.cm-line .qv-foreshadow-anchor').first().click({ button: 'right' });
  await page.getByRole('menuitem', { name: '查看伏笔' }).click();
  await page.keyboard.press('End');
  await page.keyboard.type('，她认得');
  await page.getByRole('dialog', { name: '编辑伏笔' }).getByRole('button', { name: '重新开启' }).click();
  await page.getByRole('tab', { name: '待回收 (1)' }).click();
  await page.getByText('红线是母亲的手法，她认得').waitFor();

  const ledger = join(program.vault, '退潮以后/.quilvane/foreshadows.json');
  writeFileSync(ledger, readFileSync(ledger, 'utf8').replace('母亲', '父亲'));
  await page.getByText('红线是父亲的手法').waitFor();
  const editor = { firstLineIndent: true, entityHighlightEnabled: true, typewriterMode: false };
  writeFileSync(join(dirname(ledger), 'book.json'), JSON.stringify({ version: 1, dailyWordGoal: 1234, ...editor }));
  await page.getByText('/ 1,234').waitFor();
});

test('a finger presses no button that comes up only below it, such as the one that deletes a hint', async () => {
  await tab('温伯').click();
  const session = await page.context().newCDPSession(page);
  const { x, y } = (await page.getByTitle('删除伏笔').boundingBox())!;
  await session.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x: x + 9, y: y + 9 }] });
  await session.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  await tab('第1章 借灯').and(page.locator('[aria-selected=true]')).waitFor();
  await page.getByText('红线是父亲的手法').waitFor();
});
