/*
 * Makes two cards on an empty board and carries them through colours, lines, frames, a summary and
 * a document, in one running program. The tests depend on their order, as each one finds the cards
 * and lines that those before it left. Gestures go through the page, and most results are read
 * back from the board and card files, where polling bridges the time until they are written.
 * Waiting for the focus before typing matters throughout, because keys go to whatever holds it.
 */
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { CanvasPage } from '#shared/records/board';
import type { BookCard } from '#shared/records/cards';
import { seriousFaults } from './accessibility';
import { Program } from './harness';

/** The bars, menus and dialogs over the board, used by the pointer and the keys. */
let program: Program;
let main: Page;

/**
 * Parses the file anew at each call, so a look that is repeated sees what was written in the
 * meantime.
 */
const read = (name: string) => JSON.parse(program.read(`退潮以后/.quilvane/${name}.json`));
const card = (title: string): BookCard | undefined =>
  read('cards').cards.find((each: BookCard) => each.title === title);
/**
 * The first page is enough here, since no test in this run adds another.
 */
const shown = (): CanvasPage => read('board').pages[0];
/**
 * Takes a function, not a value, and repeats it for up to ten seconds until the expectation holds.
 */
const stored = <T>(look: () => T) => expect.poll(look, { timeout: 10_000 });

const button = (name: string) => main.getByRole('button', { name, exact: true });
const item = (name: string) => main.getByRole('menuitem', { name, exact: true });
/**
 * The text matches anywhere in a card, so 归来 would also find a card called 借火 → 归来.
 */
const note = (title: string) => main.locator('.react-flow__node-stickyCard', { hasText: title });

/** Presses the right button on a note. What lies over the notes, such as the box around several, takes the press. */
async function pressRight(target: Locator): Promise<void> {
  const box = (await target.boundingBox())!;
  // The mouse presses a bare place in the window. A click on the locator would insist that the
  // note itself receives it, and would wait in vain under a selection box.
  await main.mouse.click(box.x + 40, box.y + 100, { button: 'right' });
}

/** Draws a box around everything. */
async function selectAll(): Promise<void> {
  const pane = (await main.locator('.react-flow__pane').boundingBox())!;
  await main.mouse.move(pane.x + 8, pane.y + 8);
  await main.mouse.down();
  await main.mouse.move(pane.x + pane.width - 20, pane.y + pane.height - 20, { steps: 6 });
  await main.mouse.up();
  // The count is part of the gesture: this helper works while the page holds exactly two cards.
  await main.getByText('已选 2 张卡片').waitFor();
}

const EMPTY_PAGE = { id: 'page-1', name: '主线', edgeStyle: 'polyline', frames: [], placements: [], edges: [] };

beforeAll(async () => {
  program = Program.start({
    vault: {
      '退潮以后/正文/第01章 借灯.md': '台风走后，没有来电。\n',
      '退潮以后/大纲/总纲.md': '二十年后，灯又亮了。\n',
      '退潮以后/.quilvane/board.json': JSON.stringify({
        version: 3,
        updatedAt: '2026-01-01T00:00:00.000Z',
        activePageId: 'page-1',
        pages: [EMPTY_PAGE],
      }),
    },
  });
  main = await program.mainPage();
  main.setDefaultTimeout(10_000);
  // A fixed size keeps the pixel positions in the tests on the canvas, such as the press at 540,
  // 300.
  await main.setViewportSize({ width: 1400, height: 880 });
  await main.getByText('退潮以后').first().click();
  await main.locator('.cm-content').waitFor();
  await main.keyboard.press('Alt+b');
  await main.getByTitle('最大化铺满工作区').click();
  await main.locator('.react-flow__pane').waitFor();
});
afterAll(() => program?.stop());

test('an empty page offers the first card, and the menu of the bare canvas the next', async () => {
  // There is nothing to fit yet, and the first card comes in its usual size.
  await button('适应视图').click();
  // The second press of the double click must not make a second card. The list of positions below,
  // with its single entry, proves that it did not.
  await button('新增卡片').dblclick();
  await main.getByLabel('卡片标题').and(main.locator(':focus')).waitFor();
  await main.keyboard.type('借火');
  await main.keyboard.press('Control+Enter');
  await stored(() => card('借火')).toBeTruthy();
  expect(shown().placements.map(({ position }) => position)).toEqual([{ x: 80, y: 60 }]);

  await main.locator('.react-flow__pane').click({ button: 'right', position: { x: 540, y: 300 } });
  await item('在此处新建卡片').click();
  await main.getByLabel('卡片标题').and(main.locator(':focus')).waitFor();
  await main.keyboard.type('归来');
  // The first card was finished from its title. This one goes on to the text by Tab and is
  // finished there, still empty.
  await main.keyboard.press('Tab');
  await main.getByLabel('卡片内容').and(main.locator(':focus')).waitFor();
  await main.keyboard.press('Control+Enter');
  await stored(() => card('归来')).toBeTruthy();
});

test('a colour from the menu keeps the text that was being written on the card', async () => {
  await note('借火').dblclick({ position: { x: 40, y: 70 } });
  await main.getByLabel('卡片内容').and(main.locator(':focus')).waitFor();
  await main.keyboard.type('父亲提着火种出海。');
  // Taken by its place among the notes and not by its title, because the locator is looked up
  // again at each use, and a card that is being written need not show its title as plain text.
  const written = main.locator('.react-flow__node-stickyCard').first();
  await pressRight(written);
  await item('全选').click();
  // The text has a menu of its own, and the card's is beside it.
  const { x, y } = (await written.boundingBox())!;
  await main.mouse.click(x + 8, y + 100, { button: 'right' });
  expect(await seriousFaults(main)).toEqual([]);
  await main.getByRole('menuitemradio', { name: '颜色：浅粉' }).click();
  // Text and colour are compared together, so a colour that threw away the unfinished text would
  // fail here.
  await stored(() => card('借火')).toMatchObject({ content: '父亲提着火种出海。', color: 'pink' });
});

test('a line gets a text and dashes, and loses them again', async () => {
  await note('借火').hover();
  const from = (await note('借火').locator('[data-handleid=right]').boundingBox())!;
  const to = (await note('归来').locator('[data-handleid=left]').boundingBox())!;
  await main.mouse.move(from.x, from.y);
  await main.mouse.down();
  await main.mouse.move(to.x, to.y, { steps: 6 });
  await main.mouse.up();
  await stored(() => shown().edges.length).toBe(1);

  // Halfway between the two handles lies the line itself, so this press selects it and brings up
  // its field.
  await main.mouse.click((from.x + to.x) / 2, (from.y + to.y) / 2);
  const label = main.getByRole('textbox', { name: '连线注释' });
  // The blanks around the word are not stored: ' 因果 ' arrives as 因果.
  await label.fill(' 因果 ');
  await label.press('Enter');
  await stored(() => shown().edges[0]!.label).toBe('因果');
  await label.fill('转折');
  // Escape drops 转折. The switch that follows causes a new write, and only in that write can the
  // old label be seen to have survived.
  await label.press('Escape');
  await main.getByRole('switch', { name: '虚线暗线' }).click();
  await stored(() => shown().edges[0]).toMatchObject({ label: '因果', dashed: true });
  await main.getByRole('switch', { name: '虚线暗线' }).click();
  await label.fill('  ');
  // Also a press on the canvas ends the writing.
  await main.locator('.react-flow__pane').click({ position: { x: 700, y: 40 } });
  // A label of two blanks counts as none. Label and dashes leave no empty or false entry behind,
  // so the line has just the three keys it began with.
  await stored(() => Object.keys(shown().edges[0]!).sort()).toEqual(['id', 'source', 'target']);
  expect(await label.count()).toBe(0);
});

test('lines, cards and pages are changed by the keys alone, which stay where they are', async () => {
  const press = async (...keys: string[]) => {
    for (const key of keys) await main.keyboard.press(key);
  };
  // Waits until the target itself has the focus. Something inside it or around it does not count.
  const hasKeys = (target: Locator) => target.and(main.locator(':focus')).waitFor();
  const line = main.getByRole('group', { name: '从「借火」到「归来」' });
  await line.focus();
  await press('Enter');
  await main.keyboard.type('因果');
  await press('Enter');
  await stored(() => shown().edges[0]!.label).toBe('因果');
  // The text is stored and the focus is back on the line, so the next Escape is pressed there and
  // closes the field.
  await hasKeys(line);
  await press('Escape');
  await main.getByRole('textbox', { name: '连线注释' }).waitFor({ state: 'detached' });
  await hasKeys(line);

  // Hides the function of the same name for the rest of this test: here it is the element on the
  // canvas, not the stored record.
  const card = main.getByRole('group', { name: '归来', exact: true });
  // 归来 was the second card to be placed, hence the index 1.
  const { y } = shown().placements[1]!.position;
  await card.focus();
  await press('Enter', 'Tab');
  await hasKeys(button('原位编辑'));
  // The focus is on a button of the card's bar, and the arrow still moves the card.
  await press('ArrowDown');
  await stored(() => shown().placements[1]!.position.y).toBeGreaterThan(y);
  await press('Shift+Tab', 'ContextMenu');
  await hasKeys(item('原位编辑内容'));
  // The first Escape closes the menu and the second ends the selection. The card keeps the focus
  // through both.
  await press('Escape');
  await hasKeys(card);
  await press('Escape');
  await main.locator('.react-flow__node.selected').waitFor({ state: 'detached' });
  await hasKeys(card);

  await main.getByRole('tab', { name: '主线' }).focus();
  await press('F2');
  await hasKeys(main.getByLabel('重命名画布'));
  expect(await seriousFaults(main)).toEqual([]);
  await press('Escape');
  await hasKeys(main.getByRole('tab', { name: '主线' }));
});

test('several cards become a frame, and a summary, which leads back to them, and a document', async () => {
  await selectAll();
  await button('打包成画框').click();
  await button('删除画框').last().waitFor();
  await main.locator('.frame header').click({ button: 'right', position: { x: 12, y: 12 } });
  await item('重命名画框').click();
  await main.getByLabel('画框名称').and(main.locator(':focus')).waitFor();
  await main.keyboard.type('第一卷');
  await main.keyboard.press('Enter');
  await stored(() => shown().frames).toMatchObject([{ title: '第一卷' }]);
  // The frame that now lies around the cards does not enter the count, which stays at two.
  await selectAll();
  expect(await seriousFaults(main)).toEqual([]);
  await button('汇总为新卡片').click();
  await stored(() => card('借火 → 归来')?.origin).toMatchObject({ kind: 'storyline-export' });

  // The summary leads back to the cards that it came from.
  await button('取消选择').click();
  await button('卡片').last().click();
  await main.getByText('已选 2 张卡片').waitFor({ state: 'detached' });
  await main.locator('.card-box').getByTitle('点击跳转到来源位置').click();
  await main.getByText('已选 2 张卡片').waitFor();

  await pressRight(note('归来'));
  // The menu was opened on one card, and the 2 in the entry shows that it works on the whole
  // selection.
  await item('导出为文档 (.md) (2)').click();
  await main.getByRole('dialog').getByLabel('文档标题').press('Enter');
  await main.locator('.doc-tab, .dv-tab', { hasText: '借火 → 归来' }).first().waitFor();
  expect(program.read('退潮以后/大纲/借火 → 归来.md')).toContain('### 1. 借火\n\n父亲提着火种出海。\n\n### 2. 归来');
});

test('the shelf has nothing of the board on it', async () => {
  await main.keyboard.press('Alt+b');
  const first = main.locator('.react-flow__node').first();
  const isSeen = () =>
    first.evaluate((node) => node.checkVisibility({ opacityProperty: true, visibilityProperty: true }));
  expect(await isSeen()).toBe(true);
  await button('书架').click();
  expect(await isSeen()).toBe(false);
});
