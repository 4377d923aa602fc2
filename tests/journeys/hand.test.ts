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
const keptAsDraft = (name: string) =>
  expect
    .poll(() => page.evaluate(() => window.novelApi!.drafts.listForWorkspace()), { timeout: 5000 })
    .toMatchObject({ data: [{ relPath: expect.stringContaining(name) }] });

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

test("a press on the end of a tab's name shows its text", async () => {
  const tab = page.getByRole('tab', { name: '第03章 归人' });
  const name = tab.getByText('第03章 归人');
  const { width, height } = (await name.boundingBox())!;
  await name.click({ position: { x: width - 2, y: height / 2 } });
  await tab.and(page.locator('[aria-selected=true]')).waitFor();
  await page.getByRole('tab', { name: '第01章 借灯' }).click();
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
  await type('为什么');
  // A press beside the field is none on the text.
  await page.getByRole('heading', { name: '标记伏笔' }).click();
  await type('是夜里');
  await press('Enter');
  await caretIsInText();
  await type('的风里');
  await saved(FIRST, '夜里的风里，温伯老人坐在门槛上。\n');
  // So it does after a card has been made of one.
  await press('Home', 'Shift+ArrowRight', 'Shift+ArrowRight', 'ContextMenu');
  await page.getByRole('menuitem', { name: '创建为卡片' }).click();
  await caretIsInText();
  await type('归来');
  await saved(FIRST, '夜里归来的风里，温伯老人坐在门槛上。\n');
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
  // The page has the text a moment after the disk.
  await page.locator('.cm-line', { hasText: '天亮以前。' }).waitFor();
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

test('each sentence is a step to undo, and the second Enter leaves a quotation', async () => {
  await row('第03章 归人').click();
  await caretIsInText();
  await press('Control+a');
  for (const text of ['灯亮了。', '她没有', '回头。', '雪停了']) await type(text);
  await press('Control+z');
  await saved(THIRD, '灯亮了。她没有回头。');
  await press('Control+z');
  await saved(THIRD, '灯亮了。');
  // The small letter comes with Caps Lock.
  await press('Control+Shift+z');
  await saved(THIRD, '灯亮了。她没有回头。');
  await press('Control+z');
  await press('Control+z', 'Control+End');
  await type('> 引文');
  await press('Enter', 'Enter');
  await type('正文');
  await saved(THIRD, '门前的灯亮了。\n> 引文\n正文');
});

test('the search in a chapter says how much it found and replaced, with Caps Lock on too', async () => {
  const session = await page.context().newCDPSession(page);
  const key = { key: 'f', code: 'KeyF', windowsVirtualKeyCode: 70, modifiers: 2 | 8 };
  await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key });
  await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key });
  await page.getByLabel('搜索本书章节、大纲、人物与设定').and(page.locator(':focus')).waitFor();

  await page.locator('.cm-line').last().click();
  await press('Control+f');
  await page.locator('.cm-search').click({ position: { x: 2, y: 2 } });
  await page.keyboard.type('文');
  await press('Shift');
  const count = page.locator('.cm-search-count');
  await count.getByText('共 2 处').waitFor();
  await press('Enter');
  await count.getByText('第 1 处，共 2 处').waitFor();
  await press('Tab');
  await page.keyboard.type('句');
  await button('全部替换').click();
  await count.getByText('已替换 2 处', { exact: true }).waitFor();
  await saved(THIRD, '门前的灯亮了。\n> 引句\n正句');
  await press('Escape', 'Control+h');
  await page.getByLabel('查找').and(page.locator(':focus')).waitFor();
  await press('Escape');
});

test('the line being written keeps clear of the lower edge, in a new chapter too at its indent', async () => {
  await row('正文').hover();
  await page.getByTitle('在「正文」中新增内容或子文件夹').click();
  await page.getByRole('menuitem', { name: '新增章节' }).click();
  await page.getByRole('tab', { name: '第04章 新章节', selected: true }).waitFor();
  await caretIsInText();
  const caret = async () => (await page.locator('.cm-caret').boundingBox())!;
  const { x } = await caret();
  await type('一');
  const first = await page
    .locator('.cm-line')
    .first()
    .evaluate((line) => {
      const range = new Range();
      range.selectNodeContents(line);
      return range.getBoundingClientRect().left;
    });
  expect(Math.abs(x - first)).toBeLessThan(3);
  for (let line = 0; line < 40; line++) await press('Enter', 'a');
  const { y, height } = await caret();
  const sheet = (await page.locator('.sheet-text').first().boundingBox())!;
  expect(sheet.y + sheet.height - (y + height)).toBeGreaterThan(2 * height);

  // Whoever selects by the pointer down there gets what lies under it.
  await page.mouse.move(x + 2, y + height);
  await page.mouse.down();
  await page.mouse.move(x + 90, y + 2 * height, { steps: 5 });
  await new Promise((moved) => setTimeout(moved, 300));
  await page.mouse.up();
  expect((await caret()).y).toBe(y);

  // A paragraph of many screens is divided there without turning the page.
  await press('Control+End');
  await type('雨'.repeat(6000));
  await press('PageUp', 'PageUp', 'PageUp', 'Enter', 'a');
  expect((await caret()).y).toBeGreaterThan(sheet.y + sheet.height / 2);

  await press('Control+Home');
  const title = page.getByLabel('文档标题').and(page.locator('.dv-active-group *'));
  await expect.poll(async () => (await title.boundingBox())!.y).toBeGreaterThan(sheet.y);
});

test('what is pressed in the drawer or beside the text gets the keys, not the chapter', async () => {
  const isInText = () =>
    page.evaluate(async () => {
      for (let frame = 0; frame < 4; frame++) await new Promise(requestAnimationFrame);
      return document.activeElement?.matches('.cm-content');
    });
  await row('第02章 渡口').click();
  await caretIsInText();
  const before = program.read(SECOND);
  await press('Control+Home');
  await type('昨夜');
  await press('Alt+b');
  await button('新增卡片').click();
  await page.getByLabel('卡片标题').and(page.locator(':focus')).waitFor();
  await press('Control+Enter');
  await page.locator('.react-flow__node:focus').waitFor();
  await press('Delete');
  await button('新建支线画布').click();
  await page.getByLabel('重命名画布').and(page.locator(':focus')).waitFor();
  await press('Enter');
  await page.locator('.story-canvas:focus').waitFor();
  await press('Control+z', 'Delete');
  await button('最大化铺满工作区').click();
  await press('Backspace');
  await button('还原抽屉高度').click();
  expect(await isInText()).toBe(false);
  await press('Alt+b');
  await page.locator('.cm-line').first().click();
  await page.getByRole('heading', { name: '创作助手', exact: true }).click();
  expect(await isInText()).toBe(false);
  await press('Backspace', 'Space');

  await page.locator('.cm-line').first().click();
  await press('Alt+l');
  const question = page.getByRole('complementary', { name: '右侧多功能工作区' }).getByRole('textbox');
  await question.and(page.locator(':focus')).waitFor();
  await type('他为');
  await button('移除选区附件').click();
  await page.locator('textarea:focus').waitFor();
  await type('什么没有走？');
  expect(await question.inputValue()).toBe('他为什么没有走？');

  await page.locator('.cm-line').first().click();
  await press('Control+Home');
  await type('又');
  await saved(SECOND, `又昨夜${before}`);
});

test('whoever marks a word with a finger types in its place, though its menu has opened', async () => {
  const before = program.read(THIRD);
  await row('第03章 归人').click();
  await caretIsInText();
  await press('Control+Home', 'Shift+ArrowRight');
  // What a touch screen sends for a long press, which the protocol of the browser can't play.
  await page
    .locator('.cm-line')
    .first()
    .evaluate((line) => {
      line.dispatchEvent(new PointerEvent('pointerdown', { pointerType: 'touch', bubbles: true }));
      line.dispatchEvent(new PointerEvent('contextmenu', { button: -1, bubbles: true, cancelable: true }));
    });
  await page.getByRole('menu', { name: '选中文本操作菜单' }).waitFor();
  await type('窗');
  await saved(THIRD, `窗${before.slice(1)}`);
  await press('Control+z');
  await saved(THIRD, before);
});

test('a document made from the menu of a closed folder is seen in it, and focus mode leaves the tree so', async () => {
  await row('人物').click({ button: 'right' });
  await page.getByRole('menuitem', { name: '新建文档' }).click();
  await page.locator('dialog input:focus').waitFor();
  await page.keyboard.type('阿海');
  await press('Enter');
  await page.getByRole('tab', { name: '阿海', selected: true }).waitFor();
  await row('阿海').waitFor();
  await press('F11');
  await page.getByText('退出专注模式').waitFor();
  await press('F11');
  await row('温伯').waitFor();
});

test('who gets unsaved words back after a power cut goes on behind them', async () => {
  await program.kill();
  await start(program.home, { autoSaveEnabled: false });
  await row('第03章 归人').click();
  await caretIsInText();
  await press('Control+Home', 'End');
  await type('她没有回头。');
  await keptAsDraft('归人');
  await program.kill();
  await start(program.home, { autoSaveEnabled: false });
  await button('恢复全部草稿').click();
  await page.getByText('已恢复 1 份未保存草稿').first().waitFor();
  await caretIsInText();
  await type('雪停了。');
  await press('Control+s');
  await saved(THIRD, '门前的灯亮了。她没有回头。雪停了。\n> 引句\n正句');
});

test('who gets them back beside a newer text writes there at once, on a slow computer too', async () => {
  await type('天亮了。');
  await keptAsDraft('归人');
  await program.kill();
  writeFileSync(join(program.vault, THIRD), '后来写的');
  await start(program.home, { autoSaveEnabled: false });
  const session = await page.context().newCDPSession(page);
  await session.send('Emulation.setCPUThrottlingRate', { rate: 10 });
  await button('恢复全部草稿').click();
  await page.getByRole('tab', { name: '第03章 归人（未保存草稿）', selected: true }).waitFor();
  await caretIsInText();
});
