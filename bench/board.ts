import type { Page } from 'playwright-core';
import { Program } from '../tests/journeys/harness';
import { bundle } from './bundle';
import { type Bench, limit, type Measurement, meterWork } from './measure';

const CARDS = 1000;
const LINES = 1500;
const COLUMNS = 40;
/** The frame lies around this many columns and rows of cards. */
const IN_FRAME = { columns: 20, rows: 10 };
const STEPS = 60;

/** Moves the view and 200 cards of a large page, and does the same with the bare canvas component in its place. */
const bench: Bench = async () => {
  const program = Program.start();
  try {
    const page = await program.openBook('退潮以后', book());
    await page.locator('.cm-content').waitFor();
    await page.keyboard.press('Alt+b');
    await page.getByTitle('最大化铺满工作区').click();
    await page.locator(`[data-id=pl-${CARDS - 1}]`).waitFor();
    await page.evaluate(await bundle('bench/bare-canvas.ts'));
    const worked = await meterWork(page, 'TaskDuration');

    const ours = await hand(page, worked, '.canvas', '[data-id=frame-1] header b');
    const changed = await showChange(page);
    await page.evaluate(
      `document.querySelector('.board-drawer-body > *').remove(); bare.showBareCanvas(document.querySelector('.board-drawer-body'), ${JSON.stringify(bareNodes())}, ${JSON.stringify(lines('smoothstep'))})`,
    );
    await page.locator(`.bare-canvas [data-id=pl-${CARDS - 1}]`).waitFor();
    const bare = await hand(page, worked, '.bare-canvas', '[data-id=pl-0]');
    const row = (what: string, kind: keyof typeof ours): Measurement => ({
      what: `work for a frame while ${what}`,
      ms: ours[kind],
      floor: 'the bare canvas',
      floorMs: Math.max(bare[kind], 1000 / 60),
      atMost: 1,
    });
    return [
      row('a page of 1,000 cards is moved', 'pan'),
      row('it is enlarged', 'zoom'),
      row('200 of the cards are dragged', 'drag'),
      { what: 'show a new frame among them', ms: changed, ...limit(50) },
    ];
  } finally {
    await program.stop();
  }
};

export default bench;

async function hand(page: Page, worked: () => Promise<number>, canvas: string, grip: string) {
  const box = (await page.locator(canvas).boundingBox())!;
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
  const frame = () => page.evaluate(() => new Promise(requestAnimationFrame));
  const perFrame = async (step: (at: number) => Promise<unknown>) => {
    const before = await worked();
    for (let at = 1; at <= STEPS; at++) {
      await step(at);
      await frame();
    }
    return ((await worked()) - before) / STEPS;
  };

  await page.mouse.move(x, y);
  await page.mouse.down({ button: 'middle' });
  const pan = await perFrame((at) => page.mouse.move(x + at, y + at));
  await page.mouse.up({ button: 'middle' });
  const zoom = await perFrame((at) => page.mouse.wheel(0, at % 20 < 10 ? 20 : -20));

  const held = (await page.locator(`${canvas} ${grip}`).boundingBox())!;
  await page.mouse.move(held.x + 2, held.y + held.height / 2);
  await page.mouse.down();
  const drag = await perFrame((at) => page.mouse.move(held.x + 2 + at, held.y + at));
  await page.mouse.up();
  return { pan, zoom, drag };
}

/** From the change of the board to the frame that shows it. */
const showChange = (page: Page): Promise<number> =>
  page.evaluate(async () => {
    const times: number[] = [];
    const add = [...document.querySelectorAll<HTMLElement>('.board-tools button')][1]!;
    for (let count = 0; count < 9; count++) {
      const before = document.querySelectorAll('.frame').length;
      const start = performance.now();
      add.click();
      while (document.querySelectorAll('.frame').length === before) await new Promise(requestAnimationFrame);
      // This message arrives after the frame has been painted.
      await new Promise((painted) => {
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = painted;
        port2.postMessage(null);
      });
      times.push(performance.now() - start);
    }
    return times.sort((a, b) => a - b)[4]!;
  });

const position = (index: number) => ({ x: (index % COLUMNS) * 240, y: Math.floor(index / COLUMNS) * 230 });
const size = { width: 188, height: 172 };
const inFrame = (index: number) => index % COLUMNS < IN_FRAME.columns && Math.floor(index / COLUMNS) < IN_FRAME.rows;

const cards = () => Array.from({ length: CARDS }, (_, index) => index);

const bareNodes = () =>
  cards().map((index) => ({
    id: `pl-${index}`,
    position: position(index),
    ...size,
    data: { label: `情节 ${index}` },
    selected: inFrame(index),
  }));

const lines = (type?: string) =>
  Array.from({ length: LINES }, (_, index) => ({
    id: `edge-${index}`,
    source: `pl-${index % CARDS}`,
    target: `pl-${((index % CARDS) + (index < CARDS ? 1 : COLUMNS)) % CARDS}`,
    ...(index % 10 === 0 && { label: '因果' }),
    ...(type && { type }),
  }));

function* book(): Generator<[relPath: string, text: string]> {
  yield ['正文/第1章 借灯.md', '灯亮了。\n'];
  const now = '2026-01-01T00:00:00.000Z';
  const colors = ['yellow', 'blue', 'green', 'pink', 'purple', 'gray'];
  const box = cards().map((index) => ({
    id: `card-${index}`,
    title: `情节 ${index}`,
    content: '他推开门，看见海。风从塔顶下来，灯还没有亮。',
    color: colors[index % colors.length],
    tags: [],
    origin: { kind: 'manual' },
    createdAt: now,
    updatedAt: now,
  }));
  yield ['.quilvane/cards.json', JSON.stringify({ version: 1, updatedAt: now, cards: box })];
  const placements = cards().map((index) => ({
    id: `pl-${index}`,
    cardId: `card-${index}`,
    position: position(index),
    size,
  }));
  const frame = {
    id: 'frame-1',
    title: '卷一',
    position: { x: -20, y: -50 },
    size: { width: IN_FRAME.columns * 240, height: IN_FRAME.rows * 230 + 30 },
  };
  const edges = lines().map((edge, index) => ({ ...edge, ...(index % 15 === 0 && { dashed: true }) }));
  const page = { id: 'page-1', name: '主线', edgeStyle: 'polyline', frames: [frame], placements, edges };
  yield ['.quilvane/board.json', JSON.stringify({ version: 3, updatedAt: now, activePageId: page.id, pages: [page] })];
}
