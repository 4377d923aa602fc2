import type { Page } from 'playwright-core';
import { Program } from '../tests/journeys/harness';
import { type Bench, limit, meterWork, time } from './measure';

const CARDS = 10_000;
const NOTES = 2000;
const KEYS = '灯塔下第三块石头';

/** Searches a card box of ten thousand, changes one of them, and lets the relation graph of two thousand notes settle. */
const bench: Bench = async () => {
  const program = Program.start();
  try {
    const page = await program.openBook('退潮以后', book());
    await page.locator('.cm-content').waitFor();
    return [
      {
        what: `scripts for a key in the search over ${CARDS.toLocaleString('en')} cards`,
        ms: await search(page),
        ...limit(16),
      },
      {
        what: `change one of ${CARDS.toLocaleString('en')} cards`,
        ms: await time(() => change(page), 9),
        ...limit(100),
      },
      {
        what: `work for a frame while ${NOTES.toLocaleString('en')} notes settle in the relation graph`,
        ms: await settle(page),
        ...limit(50),
      },
    ];
  } finally {
    await program.stop();
  }
};

export default bench;

async function search(page: Page): Promise<number> {
  const scripts = await meterWork(page, 'ScriptDuration');
  await page.getByRole('button', { name: '卡片', exact: true }).last().click();
  await page.locator('.card-box .card').first().waitFor();
  await page.getByLabel('搜索卡片').focus();
  // Nobody types within the same second. The cards are read for the search meanwhile.
  await page.waitForTimeout(1000);
  const before = await scripts();
  for (const key of KEYS) {
    await page.keyboard.insertText(key);
    await page.evaluate(() => new Promise(requestAnimationFrame));
  }
  return ((await scripts()) - before) / KEYS.length;
}

const change = (page: Page) =>
  page.evaluate(async () => {
    const input = { id: 'card-5000', content: `灯灭了。${performance.now()}` };
    const answer = await window.novelApi!.cards.upsert({ input });
    if (!answer.ok) throw new Error(answer.error);
  });

async function settle(page: Page): Promise<number> {
  const worked = await meterWork(page, 'TaskDuration');
  await page.getByTitle('打开人物与设定关系图谱').click();
  await page.locator('.graph-stage canvas').waitFor();
  const before = await worked();
  const frames = 100;
  await page.evaluate(async (count) => {
    for (let frame = 0; frame < count; frame++) await new Promise(requestAnimationFrame);
  }, frames);
  return ((await worked()) - before) / frames;
}

function* book(): Generator<[string, string]> {
  const now = '2026-01-01T00:00:00.000Z';
  const name = (at: number) => `渔民${at}`;
  yield ['正文/第01章 借灯.md', '台风走后，没有来电。\n'];
  for (let at = 0; at < NOTES; at++) {
    const known = [Math.floor(at / 3), (at * 7 + 3) % NOTES, (at * 31) % NOTES].map((other) => `[[${name(other)}]]`);
    yield [`人物/${name(at)}.md`, `住在海边，认识${known.join('、')}。\n`];
  }
  const cards = Array.from({ length: CARDS }, (_, at) => ({
    id: `card-${at}`,
    title: `灯塔下第${at}块石头`,
    content: `退潮以后，去看灯下的第 ${at} 块石头。`.repeat(8),
    color: 'yellow',
    tags: ['伏笔'],
    origin: { kind: 'manual' },
    createdAt: now,
    updatedAt: now,
  }));
  yield ['.quilvane/cards.json', JSON.stringify({ version: 1, updatedAt: now, cards })];
}
