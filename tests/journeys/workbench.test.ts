import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { seriousFaults } from './accessibility';
import { Program } from './harness';

const CHAPTER = '退潮以后/正文/第12章 借灯.md';

let program: Program;
let page: Page;
const button = (name: string) => page.getByRole('button', { name, exact: true });
const tab = (name: string) => page.getByRole('tab', { name, exact: true });
const isSelected = (name: string) => tab(name).and(page.locator('[aria-selected=true]')).waitFor();
const sidebar = () => page.getByLabel('左侧作品目录与全书搜索');

beforeAll(async () => {
  program = Program.start({
    vault: {
      [CHAPTER]: '台风走后的第三个晚上，澄口镇还没有来电。\n',
      '退潮以后/正文/第13章 还灯.md': '潮水退尽。\n',
      '青峦记/正文/第1章 入山.md': '山门外落着雨。\n',
    },
    settings: { autoSaveEnabled: false },
  });
  page = await program.mainPage();
  await page.setViewportSize({ width: 1400, height: 880 });
});
afterAll(() => program?.stop());

test('books open from the shelf, each in a tab of its own that finds its document again', async () => {
  await page.getByText('退潮以后').first().click();
  await isSelected('第12章 借灯');
  await button('书架').click();
  await page.getByText('青峦记').first().click();
  await isSelected('第1章 入山');
  // Whoever comes from the settings writes on in the book too.
  await page.getByTitle('打开创作设置中心').focus();
  await tab('退潮以后').click();
  await isSelected('第12章 借灯');
  await page.locator('.cm-content:focus').waitFor();
  // So does who is asked about unsaved text on the way.
  await page.keyboard.press('Enter');
  await page.getByLabel('文档标题').click();
  await tab('青峦记').click();
  await button('放弃修改并继续').click();
  await isSelected('第1章 入山');
  await page.locator('.cm-content:focus').waitFor();
  await page.getByLabel('文档标题').fill('第1章 上山');
  await tab('退潮以后').click();
  await isSelected('第12章 借灯');
  expect(program.read('青峦记/正文/第1章 上山.md')).toBe('山门外落着雨。\n');
  await button('关闭《青峦记》').click();
  expect(await tab('青峦记').count()).toBe(0);
});

test('the menu of a tab puts it into a split and takes it back, with the caret in its text', async () => {
  await page.getByRole('treeitem', { name: '第13章 还灯' }).dblclick();
  await isSelected('第13章 还灯');
  const caret = () => page.locator('.cm-content:focus', { hasText: '潮水退尽' }).waitFor();
  await tab('第13章 还灯').click({ button: 'right' });
  await page.getByRole('menu').waitFor();
  await tab('第13章 还灯').click();
  await page.getByRole('menu').waitFor({ state: 'detached' });
  // On the way from the text to its tab, the keys pass the title.
  await page.getByLabel('文档标题').and(page.locator('.dv-active-group *')).focus();
  await tab('第13章 还灯').focus();
  await page.keyboard.press('ContextMenu');
  await page.getByRole('menuitem', { name: '在右侧分屏' }).press('Enter');
  await caret();
  await isSelected('第12章 借灯');
  const border = page.getByRole('separator', { name: '分屏边界' });
  const before = Number(await border.getAttribute('aria-valuenow'));
  await border.focus();
  for (let press = 0; press < 5; press++) await page.keyboard.press('ArrowLeft');
  expect(Number(await border.getAttribute('aria-valuenow'))).toBeLessThan(before);
  await tab('第13章 还灯').click({ button: 'right' });
  await page.getByRole('menuitem', { name: '移到另一分屏' }).click();
  await caret();
  await tab('第12章 借灯').and(page.locator('[aria-selected=false]')).waitFor();
  await tab('第13章 还灯').press('Alt+ArrowLeft');
  const inOrder = () => page.locator('.doc-tab').allTextContents();
  expect((await inOrder()).indexOf('第13章 还灯')).toBeLessThan((await inOrder()).indexOf('第12章 借灯'));
  await tab('第13章 还灯').and(page.locator(':focus')).waitFor();
  await button('关闭标签页 第13章 还灯').click();
});

test('whoever comes to a text can write in it, and has the caret back when a panel closes on the focus', async () => {
  const caret = () => page.locator('.cm-content:focus').waitFor();
  await button('书架').click();
  await page.getByTitle('打开《退潮以后》').click();
  await caret();
  for (const key of ['Control+a', 'Escape', 'Tab']) await page.keyboard.press(key);
  await page.locator('.backlinks-head:focus').waitFor();
  await page.keyboard.press('Control+Shift+F');
  await page.getByLabel('搜索本书章节、大纲、人物与设定').and(page.locator(':focus')).waitFor();
  await page.keyboard.press('F11');
  await caret();
  await page.getByText('退出专注模式').click();
  await caret();
  await button('字体').click();
  await button('字体').click();
  await caret();
  await button('字体').click();
  await page.keyboard.press('Escape');
  await caret();
  await button('字体').click();
  for (const pressed of ['left', 'right'] as const) {
    await page.getByText(/^本章净字数/).click({ button: pressed });
    await caret();
  }
  // What the text stands in takes the focus of a press beside it.
  for (const frame of ['.subbar-end', '.sheet-head', '.dv-void-container']) {
    await page.locator(frame).click({ position: { x: 2, y: 2 } });
    await caret();
  }
  const themes = page.getByRole('button', { name: /^切换主题/ });
  const looks = [
    () => button('字体').dblclick(),
    () => themes.click(),
    async () => {
      await button('扩写快捷设置').click();
      await button('短篇').click();
    },
    () => tab('第12章 借灯').click({ button: 'right' }),
  ];
  for (const look of looks) {
    await look();
    await page.keyboard.press('Escape');
    await caret();
  }
  const message = page.getByLabel('消息', { exact: true });
  await message.click();
  for (const _ of ['opened', 'closed']) await themes.click();
  await message.and(page.locator(':focus')).waitFor();
  await button('助手').click();
  await caret();
  await button('助手').click();
  await message.and(page.locator(':focus')).waitFor();
  await page.keyboard.press('Alt+B');
  await button('最大化铺满工作区').click();
  await page.keyboard.press('F11');
  await caret();
  await page.keyboard.press('F11');
  await button('还原抽屉高度').waitFor();
  await page.keyboard.press('Alt+B');
  await caret();
  // The Tab key passes the field for a question.
  await page.getByTitle(/^发送时将附带/).focus();
  await page.keyboard.press('Tab');
  await message.and(page.locator(':focus')).waitFor();
  await button('收起左侧目录栏').focus();
  await page.keyboard.press('Enter');
  await caret();
  await button('展开左侧目录栏').click();
  await page.getByLabel('文档标题（同步文件名）').click();
  await page.keyboard.press('Control+Shift+Enter');
  await page.getByText('退出专注模式').waitFor();
  await page.keyboard.press('Escape');
  await caret();
  await page.keyboard.press('Escape');
  await button('书架').waitFor();
});

test('the Tab key goes through the panel of a button before what follows the button', async () => {
  const isFocused = (control: Locator) => control.and(page.locator(':focus')).waitFor();
  const panel = page.getByRole('dialog', { name: '排版字体设置' });
  const fonts = page.getByRole('combobox', { name: '选择正文字体' });
  // Two frames after the last Escape, the text gets the focus back from a button. No hand is as fast as a test.
  await page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))));
  await button('字体').focus();
  await page.keyboard.press('Enter');
  await panel.waitFor();
  await page.keyboard.press('Tab');
  await isFocused(fonts);
  await page.keyboard.press('Enter');
  await page.locator('.select-menu').waitFor();
  await page.keyboard.press('Tab');
  await page.locator('.select-menu').waitFor({ state: 'detached' });
  await page.keyboard.press('Shift+Tab');
  await isFocused(fonts);
  await page.keyboard.press('Shift+Tab');
  await isFocused(button('字体'));
  await page.keyboard.press('Tab');
  await page.keyboard.press('Escape');
  await isFocused(button('字体'));
  await page.keyboard.press('Enter');
  await page.getByLabel('首行缩进（两字符）').focus();
  await page.keyboard.press('Tab');
  await isFocused(button('背景'));
  await panel.waitFor({ state: 'detached' });
});

test('the left sidebar is dragged, dragged shut, and brought back from its edge', async () => {
  const dragTo = async (x: number) => {
    // Waits until the edge stands still.
    await page.getByTitle('左右拖拽调节左侧栏宽度').hover({ position: { x: 3, y: 660 } });
    await page.mouse.down();
    await page.mouse.move(x, 700);
  };
  const hasWidth = (width: number) =>
    expect.poll(() => sidebar().evaluate((element) => element.clientWidth)).toBe(width);
  await dragTo(340);
  await hasWidth(342);
  await page.mouse.up();
  await dragTo(100);
  await hasWidth(0);
  await page.mouse.up();
  await button('展开左侧目录栏').click();
  await hasWidth(342);

  await button('切换左侧目录栏').click();
  await hasWidth(0);
  const isSearching = () => page.getByLabel('搜索本书章节、大纲、人物与设定').and(page.locator(':focus')).waitFor();
  const searchByKey = async () => {
    await page.keyboard.press('Control+Shift+F');
    await isSearching();
  };
  await searchByKey();
  // In half a window there is no room for the sidebar beside the text.
  await page.setViewportSize({ width: 960, height: 640 });
  await hasWidth(0);
  for (const width of [342, 0]) {
    await button('切换左侧目录栏').click();
    await hasWidth(width);
  }
  await page.locator('.cm-content').click();
  await searchByKey();
  await page.setViewportSize({ width: 1400, height: 880 });

  // Made wide in a large window, it leaves some of the text in sight where it floats.
  await dragTo(900);
  await hasWidth(588);
  await page.mouse.up();
  await page.setViewportSize({ width: 960, height: 640 });
  await hasWidth(0);
  await page.keyboard.press('Control+P');
  await page.keyboard.type('全书全文搜索');
  await page.keyboard.press('Enter');
  await hasWidth(403);
  await isSearching();
  // It covers the beginning of each line, so it goes away for whoever writes.
  await page.locator('.cm-content').press('Control+End');
  await page.keyboard.type('潮');
  await hasWidth(0);
  await page.keyboard.press('Backspace');
  await page.setViewportSize({ width: 1400, height: 880 });
  await dragTo(340);
  await hasWidth(342);
  await page.mouse.up();

  // Whoever asks for it on the bookshelf, where it can't be seen, wants to have it.
  await button('书架').click();
  await page.keyboard.press('Control+P');
  await page.keyboard.type('左侧目录栏');
  await page.keyboard.press('Enter');
  await page.locator('.cm-content:focus').waitFor();
  await hasWidth(342);
});

test('focus mode leaves the text alone, and Escape ends it', async () => {
  await page.locator('.cm-content').click();
  await page.keyboard.press('Control+End');
  // On the bookshelf, the key leads back to the text.
  await button('书架').click();
  await page.keyboard.press('F11');
  await page.getByText('专注模式 · 按 Esc 或 F11 退出').waitFor();
  await page.locator('.cm-content:focus').waitFor();
  expect(await page.getByRole('navigation', { name: '主导航' }).count()).toBe(0);
  await page.keyboard.type('火也行。');
  await page.getByText('本章 24 字').waitFor();
  await page.keyboard.press('Escape');
  await button('书架').waitFor();
});

test.each(['岫檀铃蓝', '暗夜岫檀铃'])('nothing serious keeps anybody out, in %s', async (theme) => {
  await page.getByRole('button', { name: /^切换主题/ }).click();
  await page.getByRole('menuitemradio', { name: theme }).click();
  expect(await seriousFaults(page)).toEqual([]);
  await button('书架').click();
  await page.getByText('全部作品').waitFor();
  expect(await seriousFaults(page)).toEqual([]);
  await tab('退潮以后').click();
});

test('a window with unsaved text asks before it closes, and saves it', async () => {
  await page.locator('.cm-content').click();
  await page.keyboard.press('Control+End');
  await page.keyboard.type('“看一眼，也算借。”');
  // A name that is being written counts, too.
  await page.getByLabel('文档标题').fill('第12章 看灯');
  await page.evaluate(() => void novelApi!.window.close());
  await page.getByRole('dialog', { name: '关闭窗口前保存未保存修改' }).waitFor();
  await button('保存全部并关闭').click();
  expect(await program.exitCode()).toBe(0);
  expect(program.read(CHAPTER.replace('借灯', '看灯'))).toContain('“看一眼，也算借。”');
});
