import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { lastingFolder } from '../temporary-folder';
import { seriousFaults } from './accessibility';
import { Program } from './harness';

/** So long that few paragraphs fit into one answer of the back end. */
const LONG = '煎盐以夜，火起则一滩皆红。'.repeat(130);
const SALTWORKS = Array.from({ length: 60 }, (_, at) =>
  at === 39 ? '守灯者以空灯悬于门。' : `第${at + 1}段。${LONG}`,
);
const SEA_ROUTES = Array.from({ length: 90 }, (_, at) =>
  at === 49 ? '过乌脊，见守灯人立于石上。' : `日行${at + 1}里。`,
);

let program: Program;
let page: Page;

const button = (name: string) => page.getByRole('button', { name, exact: true });
const shot = async (name: string) => {
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/${name}.png` });
};
const numbers = () => page.locator('.para button').allTextContents();
const isWhole = (shown: string[]) => shown.every((number, at) => number === `#${Number(shown[0]!.slice(1)) + at}`);

beforeAll(async () => {
  const home = lastingFolder();
  const folder = join(home, '近海资料');
  mkdirSync(join(folder, '灯塔'), { recursive: true });
  const manual =
    '---\ntags: [灯塔, 行话]\n---\n# 守灯人手册\n\n## 上灯\n\n日落前一刻上灯。\n\n## 交班\n\n交班不在门口，在灯前。\n';
  writeFileSync(join(folder, '灯塔/守灯人手册.md'), manual);
  writeFileSync(join(folder, '澄口盐场志.txt'), SALTWORKS.join('\n'));
  writeFileSync(join(home, '近海航路记.txt'), `卷三 灯与礁\n\n${SEA_ROUTES.join('\n')}`);
  program = Program.start({
    home,
    dialogs: [{ path: folder }],
    vault: { '退潮以后/正文/第12章 借灯.md': '“我不点灯。”\n' },
  });
  page = await program.mainPage();
  await page.setViewportSize({ width: 1400, height: 880 });
  await page.getByText('退潮以后').first().click();
  await page.locator('.cm-content').waitFor();
});
afterAll(() => program?.stop());

test('a folder is mounted, searched, read around the place that was found, and quoted', async () => {
  await button('参考书架').click();
  await page.getByText('尚未启用参考书架').waitFor();
  await shot('shelf-empty');
  expect(await seriousFaults(page)).toEqual([]);
  await button('挂载本地参考书/资料文件夹').click();
  await page.getByText('参考书架 · 已启用 1 个目录 · 2 份').waitFor();
  await shot('shelf-list');

  await page.getByRole('textbox', { name: '搜索参考书架' }).fill('守燈者以空燈');
  const hit = page.getByRole('listitem').filter({ hasText: '空灯悬于门' });
  await hit.waitFor();
  await shot('shelf-search');
  expect(await seriousFaults(page)).toEqual([]);
  await hit.getByRole('button', { name: '打开精读' }).click();

  const reader = page.getByRole('dialog', { name: '澄口盐场志' });
  const found = reader.locator('.para', { hasText: '守灯者以空灯悬于门。' });
  await found.waitFor();
  await expect.poll(() => found.isVisible()).toBe(true);
  await shot('kb-reader');
  expect(await seriousFaults(page)).toEqual([]);

  // Reading back, a page of long paragraphs comes in several answers, and what was in view stays there.
  const first = Number((await numbers())[0]!.slice(1));
  // Whoever scrolls to the button reads a page by that alone, and the button may be gone before it is pressed.
  await reader.getByRole('button', { name: '加载前文' }).dispatchEvent('click');
  await expect.poll(async () => Number((await numbers())[0]!.slice(1))).toBeLessThanOrEqual(first - 18);
  expect(isWhole(await numbers())).toBe(true);

  await found.getByRole('button').focus();
  await page.keyboard.press('Space');
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('Space');
  await reader.getByText('已选中 2 段（点击段落可增减选区）').waitFor();
  await shot('kb-reader-chosen');
  await page.keyboard.press('Space');
  await reader.getByRole('button', { name: '引用到助手' }).click();
  await button('助手').click();
  await page.getByText('澄口盐场志.txt').waitFor();
  await page.getByRole('textbox', { name: '消息' }).and(page.locator(':focus')).waitFor();
  await shot('quoted');
});

test('a note is read whole, and copied with its source', async () => {
  // From the question, which is gone with its panel.
  await button('参考书架').click();
  await page.getByRole('textbox', { name: '搜索参考书架' }).and(page.locator(':focus')).waitFor();
  const card = page.getByRole('listitem').filter({ hasText: '守灯人手册' });
  await card.getByRole('button', { name: '打开精读' }).click();
  const reader = page.getByRole('dialog', { name: '守灯人手册' });
  await reader.getByText('目录：守灯人手册 · 上灯 · 交班').waitFor();
  await expect
    .poll(() => reader.getByRole('button', { name: '引用到助手' }).evaluate((it) => it.matches(':focus')))
    .toBe(true);
  await shot('kb-note');
  expect(await seriousFaults(page)).toEqual([]);
  await reader.getByRole('button', { name: '一键复制摘录' }).click();
  await reader.getByRole('button', { name: '已复制' }).waitFor();
  await page.keyboard.press('Escape');
  await reader.waitFor({ state: 'detached' });
});

test('a passage that the search command found is read on in both directions', async () => {
  const file = join(program.home, '近海航路记.txt');
  await page.evaluate((path) => novelApi!.reference.importFile(path), file);
  await button('助手').click();
  await page.getByRole('textbox', { name: '消息' }).fill('/search 乌脊守灯人');
  await page.keyboard.press('Enter');
  await button('精读前后文').first().click();
  const reader = page.getByRole('dialog', { name: /^《近海航路记》/ });
  await reader.locator('mark', { hasText: '过乌脊' }).waitFor();
  await shot('evidence');
  expect(await seriousFaults(page)).toEqual([]);

  const text = reader.getByRole('document');
  const begin = await text.evaluate((area) => area.scrollTop);
  await page.keyboard.press('PageDown');
  await expect.poll(() => text.evaluate((area) => area.scrollTop)).toBeGreaterThan(begin);
  await expect
    .poll(async () => {
      await text.evaluate((area) => area.scrollTo({ top: area.scrollHeight }));
      return reader.getByRole('button', { name: /^加载后文/ }).count();
    })
    .toBe(0);
  await expect
    .poll(async () => {
      await text.evaluate((area) => area.scrollTo({ top: 0 }));
      return reader.getByRole('button', { name: /^加载前文/ }).count();
    })
    .toBe(0);
  const shown = await numbers();
  expect(shown[0]).toBe('#1');
  expect(isWhole(shown)).toBe(true);
  await reader.getByRole('button', { name: '引用到对话' }).click();
  await page.getByText(/已引用《近海航路记》#L\d+-\d+ 到创作助手/).waitFor();
  await page.getByRole('textbox', { name: '消息' }).and(page.locator(':focus')).waitFor();
});

test('what a book no longer uses leaves its shelf, and comes back from the pool', async () => {
  await button('参考书架').click();
  await page.getByRole('combobox', { name: '按参考书架目录筛选' }).click();
  await page.getByRole('option', { name: '近海资料 (2)' }).click();
  await page.getByRole('button', { name: '选择本书资料库' }).click();
  const picker = page.getByRole('dialog', { name: '选择本书挂载的知识库' });
  await picker.getByLabel('近海资料').click();
  await page.getByText('尚未启用参考书架').waitFor();
  await shot('shelf-picker');
  expect(await seriousFaults(page)).toEqual([]);
  await page.keyboard.press('Escape');
  await picker.waitFor({ state: 'detached' });

  await button('从已有资源池勾选 (1)').click();
  await picker.getByLabel('近海资料').click();
  await page.getByText('参考书架 · 已启用 1 个目录 · 2 份').waitFor();
  await picker.getByRole('button', { name: '完成' }).click();
  await page.getByRole('combobox', { name: '按参考书架目录筛选' }).getByText('全部启用书架 (1)').waitFor();
  await button('立即同步参考书架').click();
  await page.getByText('参考书架同步完成（共 2 份资料）').waitFor();
});
