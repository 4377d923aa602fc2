/*
 * Works the board as a writer would: cards are written, moved, joined, framed, dropped in from the
 * tree and the card box, and used from two windows. One program serves the tests in a row, and
 * each builds on the cards, frames and pages of those before it. The helpers turn places on the
 * canvas into places in the window, and the expectations poll the stored files or wait for the
 * page. The last group stops that program and starts a new one in a window on a real screen.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { BoardDocument, CanvasPage } from '#shared/records/board';
import type { BookCard } from '#shared/records/cards';
import { seriousFaults } from './accessibility';
import { Program } from './harness';
import { Screen } from './screen';

/** Everything is done by the pointer and the keys, and what it proves is in the book's files. */
let program: Program;
let main: Page;

const read = (name: string) => JSON.parse(program.read(`退潮以后/.quilvane/${name}.json`));
const cards = (): BookCard[] => read('cards').cards;
const card = (title: string) => cards().find((each) => each.title === title);
const board = (): BoardDocument => read('board');
/**
 * Follows the active page as stored, so it answers for another page as soon as any window
 * switches.
 */
const shown = (): CanvasPage => board().pages.find(({ id }) => id === board().activePageId)!;
/**
 * Gives the first placement when a card lies on the board several times, and undefined when there
 * is no such card or it is not on this page.
 */
const placement = (title: string) => shown().placements.find(({ cardId }) => cardId === card(title)?.id);
const stored = <T>(look: () => T) => expect.poll(look, { timeout: 10_000 });

const button = (name: string, page = main) => page.getByRole('button', { name, exact: true });
const note = (title: string, page = main) => page.locator('.react-flow__node-stickyCard', { hasText: title });
const pane = (page = main) => page.locator('.react-flow__pane');

/** A place on the canvas, in the window. */
async function at(x: number, y: number, page = main): Promise<[number, number]> {
  // With the canvas beginning at 300, 90, the place 60, 120 becomes 360, 210 in the window. The
  // box is measured at each call, since the canvas may have moved or changed its size.
  const box = (await pane(page).boundingBox())!;
  return [box.x + x, box.y + y];
}

/**
 * Takes a start in the window and a distance, not a goal: 0 and 40 pull straight down by 40.
 */
async function drag([x, y]: [number, number], right: number, down: number, page = main): Promise<void> {
  await page.mouse.move(x, y);
  await page.mouse.down();
  // The canvas counts from where it first knows that this is no click.
  await page.mouse.move(x + 1.5, y + 1.5);
  await page.mouse.move(x + right, y + down, { steps: 6 });
  await page.mouse.up();
}

/** The upper left corner, where nothing but the note itself is. */
async function corner(title: string, page = main): Promise<[number, number]> {
  const box = (await note(title, page).boundingBox())!;
  return [box.x + 16, box.y + 8];
}

/** Lets go of what lies under the pointer on the canvas, in one quick pull, as a hurried hand does it. */
async function drop(x: number, y: number): Promise<void> {
  const [left, top] = await at(x, y);
  // Presses wherever the pointer already is, so the caller has to hover the thing to be dropped
  // first. Only two moves follow, the second a small one over the goal.
  await main.mouse.down();
  await main.mouse.move(left, top);
  await main.mouse.move(left + 2, top + 2);
  await main.mouse.up();
}

async function write(x: number, y: number, title: string, text: string, page = main): Promise<void> {
  await page.mouse.dblclick(...(await at(x, y, page)));
  // Typing before the field has the focus would lose the first letters. Enter then leads from the
  // title to the text, and Control+Enter ends the writing.
  await page.getByLabel('卡片标题').and(page.locator(':focus')).waitFor();
  await page.keyboard.type(title);
  await page.keyboard.press('Enter');
  await page.keyboard.type(text);
  await page.keyboard.press('Control+Enter');
  await note(title, page).waitFor();
}

async function open(screen?: Screen): Promise<void> {
  // Replaces the shared program and page, so a program that is still running must be stopped
  // before a second call.
  program = Program.start({
    screen,
    vault: {
      '退潮以后/正文/第01章 借灯.md': '台风走后，没有来电。\n',
      '退潮以后/人物/温伯.md': '守灯塔的老人。\n',
      '退潮以后/大纲/总纲.md': '二十年后，灯又亮了。\n',
      '退潮以后/大纲/第二卷/归人.md': '他回来了。\n',
      '退潮以后/大纲/第一卷/借火.md': '父亲提着火种出海。\n',
      '退潮以后/.quilvane/board.json': JSON.stringify({
        version: 3,
        updatedAt: '2026-01-01T00:00:00.000Z',
        activePageId: 'page-1',
        pages: [{ id: 'page-1', name: '主线', edgeStyle: 'polyline', frames: [], placements: [], edges: [] }],
      }),
    },
  });
  main = await program.mainPage();
  // A window on a real screen keeps the size it has there.
  if (!screen) await main.setViewportSize({ width: 1400, height: 880 });
  await main.getByText('退潮以后').first().click();
  await main.locator('.cm-content').waitFor();
  await main.keyboard.press('Alt+b');
  await main.getByTitle('最大化铺满工作区').click();
  await pane().waitFor();
}
beforeAll(() => open());
// Reads the variable at the end, and so stops whichever program was opened last.
afterAll(() => program?.stop());

test('cards are written where the canvas is pressed twice, moved, joined, and framed', async () => {
  await write(60, 120, '借火', '父亲提着火种出海。');
  await write(340, 120, '归来', '灯又亮了。');
  await stored(() => card('归来')).toMatchObject({
    content: '灯又亮了。',
    color: 'yellow',
    origin: { kind: 'manual' },
  });
  const before = placement('借火')!.position;

  await drag(await corner('借火'), 0, 40);
  // Of a pull of 40 more than 30 must arrive. The canvas does not count the first bit of the way,
  // so the exact number is not asked for.
  await stored(() => placement('借火')!.position.y).toBeGreaterThan(before.y + 30);

  await note('借火').hover();
  const from = (await note('借火').locator('[data-handleid=right]').boundingBox())!;
  const to = (await note('归来').boundingBox())!;
  // The line is let go 90 right and 90 down from the corner of the other card, on the card itself
  // and not on a handle, and must still join the two.
  await drag([from.x, from.y], to.x + 90 - from.x, to.y + 90 - from.y);
  // A line joins placements, not cards, because one card can lie on the board more than once.
  await stored(() => shown().edges).toMatchObject([{ source: placement('借火')!.id, target: placement('归来')!.id }]);

  // A box around both cards; then one of them is pulled, which moves both.
  await drag(await at(20, 90), 620, 320);
  await button('导出选中为卡片 (2)').waitFor();
  const [left, right] = [placement('借火')!.position, placement('归来')!.position];
  await drag(await corner('归来'), 30, 30);
  await stored(() => placement('借火')!.position.x - left.x).toBeGreaterThan(20);
  // How far they went may vary a little, but both must have gone equally far, so this comparison
  // is exact.
  expect(placement('归来')!.position.x - right.x).toBe(placement('借火')!.position.x - left.x);
  await main.keyboard.press('ArrowDown');
  await main.keyboard.press('ArrowDown');
  // The pull gave about 30 of this, so more than 36 is reached only if the arrow keys moved the
  // cards too.
  await stored(() => placement('借火')!.position.y - left.y).toBeGreaterThan(36);
});

test('a frame carries what lies in it, and gets a name and a colour', async () => {
  await button('画框').click();
  await stored(() => shown().frames).toMatchObject([{ title: '画框 1', color: 'gray' }]);
  const title = main.locator('.frame header b');
  await title.dblclick();
  await main.keyboard.type('第一卷');
  await main.keyboard.press('Enter');
  await stored(() => shown().frames[0]!.title).toBe('第一卷');
  await main.locator('.frame header').hover();
  await button('切换画框色标').click();
  await main.locator('.frame-colors').getByLabel('天蓝').click();
  await stored(() => shown().frames[0]!.color).toBe('blue');

  const [card, frame] = [placement('借火')!.position, shown().frames[0]!.position];
  const grip = (await title.boundingBox())!;
  await drag([grip.x + 4, grip.y + 4], 50, 30);
  await stored(() => shown().frames[0]!.position.x).toBeGreaterThan(frame.x + 30);
  // The card was not touched. It has moved by exactly as much as the frame that holds it.
  expect(placement('借火')!.position.x - card.x).toBe(shown().frames[0]!.position.x - frame.x);

  // The hand takes over from the keys before their move has ended.
  const x = grip.x + 54;
  const y = grip.y + 34;
  await main.mouse.click(x, y);
  await main.keyboard.press('ArrowRight');
  await main.mouse.move(x, y);
  await main.mouse.down();
  await main.mouse.move(x + 10, y);
  // The button stays down while the move by the key runs out. Its end must not take the frame away
  // from the hand.
  await main.waitForTimeout(400);
  await main.mouse.move(x + 40, y);
  await main.mouse.up();
  // Measured from before the first pull: 50 from that and 40 from this one make about 90. Had the
  // second pull been lost, the sum would stay below 70.
  await stored(() => shown().frames[0]!.position.x - frame.x).toBeGreaterThan(70);
  expect(placement('借火')!.position.x - card.x).toBe(shown().frames[0]!.position.x - frame.x);
});

test('documents of the book and cards of the box are dropped on the board', async () => {
  await main.getByRole('treeitem', { name: '人物' }).click();
  await main.getByRole('treeitem', { name: '温伯' }).hover();
  // Other rows have a handle with the same title, and the one under the pointer is the one that
  // shows.
  await main.getByTitle('拖拽到白板生成绑定卡片').and(main.locator(':visible')).hover();
  await drop(80, 500);
  await stored(() => card('温伯')).toMatchObject({
    content: '守灯塔的老人。',
    origin: { kind: 'doc-whole', relPath: '人物/温伯.md' },
  });
  await note('温伯').waitFor();

  // Two buttons have this name. The first starts a new card on the canvas, the last opens the card
  // box.
  await button('卡片').last().click();
  await main.locator('.card-box .card', { hasText: '归来' }).hover({ position: { x: 40, y: 50 } });
  await drop(420, 500);
  // Counts how often the one card lies on the page. Dropping or pasting it adds a placement and
  // makes no new card.
  const placed = () => shown().placements.filter(({ cardId }) => cardId === card('归来')!.id).length;
  await stored(placed).toBe(2);

  // The press also ends the writing on another card, which then goes to the top of the box.
  await note('借火').locator('p').dblclick();
  await main.getByLabel('卡片内容').and(main.locator(':focus')).waitFor();
  await main.keyboard.type('灯还亮着。');
  // The delay leaves time between press and release for the other card to be stored and the box to
  // be sorted anew. The click must still reach the card that was pressed.
  await main.locator('.card-box .card', { hasText: '归来' }).getByLabel('展开编辑卡片').click({ delay: 100 });
  await main.getByRole('dialog', { name: '卡片详情精修' }).waitFor();
  await main.keyboard.press('Escape');

  // The keys copy it there, whatever is selected elsewhere.
  await main.getByText('温伯', { exact: true }).last().selectText();
  await main.locator('.card-box .card', { hasText: '归来' }).getByLabel('展开编辑卡片').press('Control+c');
  await note('借火').press('Control+v');
  await stored(placed).toBe(3);
});

test('the outline becomes a row of cards below everything, and a page becomes a card', async () => {
  const before = shown();
  await button('从大纲导入').click();
  await main.getByText('已从大纲导入 3 张卡片并串联').waitFor();
  await stored(() => shown().placements.length).toBe(before.placements.length + 3);
  // The outline has one document at its top and one in each of two folders: three cards, two lines
  // between them and two frames. The first frame is from an earlier test and is skipped. The vault
  // lists the second volume before the first, so the order here is the program's own.
  expect(
    shown()
      .frames.slice(1)
      .map(({ title }) => title),
  ).toEqual(['第一卷', '第二卷']);
  expect(shown().edges.length).toBe(before.edges.length + 2);
  // Nothing that was on the page may be pushed aside by the new row.
  expect(shown().placements.slice(0, before.placements.length)).toEqual(before.placements);

  await button('整图导出为卡片').click();
  await stored(() => card('主线（剧情汇总）')?.origin).toMatchObject({ kind: 'storyline-export', pageId: 'page-1' });
  expect(await seriousFaults(main)).toEqual([]);
});

test('the board is used in two windows at once, and no text is lost when the page changes under it', async () => {
  await button('弹出白板到独立窗口').click();
  const own = await program.popout('popout-board');
  await own.setViewportSize({ width: 1200, height: 800 });
  // Several cards by now contain this word, and one of them is enough to show that the window is
  // filled.
  await note('借火', own).first().waitFor();

  await write(700, 40, '窗外', '海。', own);
  await note('窗外').waitFor();
  await drag(await corner('窗外', own), 60, 0, own);

  // While a card is written in the main window, the other window adds a page, which becomes the active one.
  await main.getByTitle('适应视图').click();
  // The board carries this class while it is zoomed far out. The heading is pressed only when the
  // view is near again.
  await main.waitForFunction(() => !document.querySelector('.is-far'));
  await note('窗外').locator('h4').dblclick();
  await main.getByLabel('卡片标题').and(main.locator(':focus')).press('Enter');
  await main.keyboard.type('退潮了。');
  await button('新建支线画布', own).click();
  await own.keyboard.type('支线');
  await own.keyboard.press('Enter');
  await main.getByRole('tab', { name: '支线', selected: true }).waitFor();
  // Enter led to the end of the text that was there, so 海。 and the new words stand together. The
  // switch of pages ended the writing and stored it.
  await stored(() => card('窗外')!.content).toBe('海。退潮了。');

  // A summary leads back to its page: in the board's own window, which the main window does not follow.
  await main.locator('.card-box .card', { hasText: '主线（剧情汇总）' }).hover({ position: { x: 40, y: 50 } });
  await drop(200, 200);
  await own.getByText(/源自 \d+ 个节点/).click();
  // The two windows part here: this one goes to 主线, while the main window stays on 支线.
  await own.getByRole('tab', { name: '主线', selected: true }).waitFor();
  await main.getByRole('tab', { name: '支线', selected: true }).waitFor();
  expect(await seriousFaults(own)).toEqual([]);

  // The export takes the page of the window in which it is pressed, as the name in the message
  // shows.
  await button('整图导出为卡片', own).click();
  await own.getByText('已导出为新卡片「主线（剧情汇总）」').waitFor();
});

test('a board that was changed elsewhere, by a synchronised folder for one, shows as it is now', async () => {
  const file = join(program.vault, '退潮以后/.quilvane/board.json');
  // Writes past the program, straight to the file. Only the first 支线 in it is replaced.
  writeFileSync(file, readFileSync(file, 'utf8').replace('支线', '外海'));
  await main.getByRole('tab', { name: '外海' }).waitFor();
});

test('the press that ends the writing of a name counts, though the tabs move, and the name stays', async () => {
  const press = { delay: 100 };
  await main.getByRole('tab', { name: '主线' }).dblclick();
  await main.keyboard.type('灯');
  // The press ends the naming, and the tab shrinks from two characters to one before the button is
  // released. The click has to count all the same.
  await button('新建支线画布').click(press);
  await main.getByRole('textbox', { name: '重命名画布' }).waitFor();
  await main.getByRole('tab', { name: '灯' }).click(press);
  await main.locator('.frame header b', { hasText: '第一卷' }).first().dblclick();
  await main.keyboard.type('上卷');
  await main.getByRole('tab', { name: '外海' }).click(press);
  await main.getByRole('tab', { name: '外海', selected: true }).waitFor();
  // The page is looked up by its name, because the last click has made 外海 the active one. The
  // title has to land on the page where it was written.
  await stored(() =>
    board()
      .pages.find(({ name }) => name === '灯')
      ?.frames.map(({ title }) => title),
  ).toContain('上卷');
});

test('a card is written in sight, wherever the view was, and wherever the card lies', async () => {
  await main.mouse.move(...(await at(600, 300)));
  await main.mouse.down({ button: 'middle' });
  // The middle button pulls the view far to the left, beyond the window, so that the earlier cards
  // are out of sight.
  await main.mouse.move(-3000, 300);
  await main.mouse.up({ button: 'middle' });
  while (!(await main.locator('.is-far').count())) await button('缩小').click();
  await button('卡片').first().click();
  const field = main.getByLabel('卡片标题').and(main.locator(':focus'));
  const [left] = await at(0, 0);
  // Polls because the view may still be on its way to the new card.
  await expect.poll(async () => (await field.boundingBox())?.x, { timeout: 10_000 }).toBeGreaterThan(left);
  await main.waitForFunction(() => !document.querySelector('.is-far'));

  const { height } = (await pane().boundingBox())!;
  await main.keyboard.press('Control+Enter');
  // So close to the lower edge that a card would reach below it. The view has to move until the
  // end of the text field is above the foot of the canvas.
  await main.mouse.dblclick(...(await at(500, height - 40)));
  const [, foot] = await at(0, height);
  const end = () => main.getByLabel('卡片内容').evaluate((text) => text.getBoundingClientRect().bottom);
  await expect.poll(end, { timeout: 10_000 }).toBeLessThan(foot);
});

describe.skipIf(!Screen.isInstalled)('in a window that is seen', () => {
  let screen: Screen;
  beforeAll(async () => {
    // Has to come before the new start, which overwrites the variable and would leave the first
    // program running.
    await program.stop();
    screen = await Screen.open();
    await open(screen);
  });
  afterAll(() => screen?.close());

  test('a real pointer makes, moves and drops cards', async () => {
    const [left, top] = await main.evaluate(() => [screenX, screenY] as const);
    // The screen's pointer counts from the corner of the screen, so the place of the window is
    // added and the sum rounded to whole pixels.
    const seen = ([x, y]: [number, number]) => ({ x: Math.round(left + x), y: Math.round(top + y) });

    await screen.click(seen(await at(200, 100)), 1, 2);
    await main.getByLabel('卡片标题').and(main.locator(':focus')).waitFor();
    await screen.press('a', 'Return', 'b', 'ctrl+Return');
    await stored(() => card('a')?.content).toBe('b');
    const before = placement('a')!.position;

    const from = seen(await corner('a'));
    await screen.drag(from, { x: from.x + 80, y: from.y + 60 });
    await stored(() => placement('a')!.position.x).toBeGreaterThan(before.x + 70);

    await main.getByRole('treeitem', { name: '人物' }).click();
    await main.getByRole('treeitem', { name: '温伯' }).hover();
    const handle = main.getByTitle('拖拽到白板生成绑定卡片').and(main.locator(':visible'));
    await screen.drag(await screen.find(handle), seen(await at(100, 400)));
    // Dropped at a height of 400 on a view that nobody has moved, so the card has to lie at about
    // that height.
    await stored(() => placement('温伯')?.position.y).toBeGreaterThan(390);
  });
});
