import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { seriousFaults } from './accessibility';
import { Program } from './harness';

/** The relation graph: first of a book with a single note, then with hundreds. */
let program: Program;
let main: Page;

beforeAll(async () => {
  program = Program.start({
    vault: {
      '退潮以后/正文/第01章 借灯.md': '台风走后，没有来电。\n',
      '退潮以后/人物/温伯.md': '# 温伯\n\n守灯塔的老人。\n',
    },
  });
  main = await program.mainPage();
  main.setDefaultTimeout(15_000);
  await main.setViewportSize({ width: 1400, height: 880 });
  await main.getByText('退潮以后').first().click();
  await main.locator('.cm-content').waitFor();
  // A board that fills the place of the tabs gives way to the graph.
  await main.keyboard.press('Alt+b');
  await main.getByTitle('最大化铺满工作区').click();
  await main.getByTitle('打开人物与设定关系图谱').click();
});
afterAll(() => program?.stop());

/** Moves the pointer to the middle of the graph until a note is under it, because the notes may still move. */
async function hoverNote(): Promise<void> {
  const box = (await main.locator('.graph-stage').boundingBox())!;
  const card = main.locator('.graph-card');
  await expect
    .poll(
      async () => {
        await main.mouse.move(box.x + box.width / 2 + Math.random(), box.y + box.height / 2 - 13);
        return card.isVisible();
      },
      { timeout: 15_000 },
    )
    .toBe(true);
}

test('a note under the pointer is described, and opens when it is pressed', async () => {
  await hoverNote();
  expect(await main.locator('.graph-card').innerText()).toMatch(/人物\s*温伯\s*关联 0\s*守灯塔的老人。/);
  expect(await seriousFaults(main)).toEqual([]);
  // It works only as long as something moves.
  await expect.poll(looks, { timeout: 15_000 }).toBe(0);
  await hoverNote();
  expect(await looks()).toBeGreaterThan(0);
  await main.mouse.down();
  await main.mouse.up();
  await main.locator('.cm-content:focus', { hasText: '守灯塔的老人' }).waitFor();
  // Behind another tab it rests, and has forgotten the pointer when it comes back.
  await expect.poll(looks).toBe(0);
  await main.getByRole('tab', { name: '人物与设定关系图谱' }).click();
  await main.locator('.graph-stage').waitFor();
  await main.locator('.graph-card').waitFor({ state: 'detached' });
  await main.getByRole('tab', { name: '温伯' }).click();
  await main.locator('.cm-content:focus').waitFor();
  await main.getByRole('tab', { name: '人物与设定关系图谱' }).click();

  // A finger opens it, too.
  await hoverNote();
  const { x, y, width, height } = (await main.locator('.graph-stage').boundingBox())!;
  const screen = await main.context().newCDPSession(main);
  const touchPoints = [{ x: x + width / 2, y: y + height / 2 - 13 }];
  await screen.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints });
  await screen.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  await main.locator('.cm-content:focus', { hasText: '守灯塔的老人' }).waitFor();
  await main.getByRole('tab', { name: '人物与设定关系图谱' }).click();

  // The keys open it as well.
  await search().fill('温');
  await search().press('Enter');
  await main.locator('.cm-content:focus', { hasText: '守灯塔的老人' }).waitFor();
});

const search = () => main.getByLabel('过滤角色 / 设定');

/** How often the graph looks in ten frames what is under the pointer. */
const looks = () =>
  main.evaluate(async () => {
    const context = CanvasRenderingContext2D.prototype;
    const { getImageData } = context;
    let count = 0;
    context.getImageData = function (...args: Parameters<typeof getImageData>) {
      count++;
      return getImageData.apply(this, args);
    };
    for (let frame = 0; frame < 10; frame++) await new Promise(requestAnimationFrame);
    context.getImageData = getImageData;
    return count;
  });

test('the graph of hundreds of notes lets the writer search while it settles', async () => {
  const name = (at: number) => `渔民${at}`;
  for (let at = 0; at < 500; at++) {
    writeFileSync(
      join(program.vault, `退潮以后/人物/${name(at)}.md`),
      `[[${name(Math.floor(at / 3))}]]的邻居，欠[[温伯]]一盏灯。\n`,
    );
  }
  await main.getByTitle('打开人物与设定关系图谱').click();
  await main.getByTitle('重新扫描人物与设定').click();
  await search().clear();
  const began = Date.now();
  await search().pressSequentially('渔民12');
  expect(await search().inputValue()).toBe('渔民12');
  expect(Date.now() - began).toBeLessThan(5000);
});
