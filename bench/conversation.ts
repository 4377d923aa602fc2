import { setTimeout } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { Program } from '../tests/journeys/harness';
import { StubModelServer } from '../tests/stub-model-server';
import { type Bench, limit, median, meterWork, p95, watchKeys } from './measure';

const QUESTIONS = 150;
const PARAGRAPH = `潮水退去以后，礁石上只剩下一盏灯。**她不点灯**，只上去看一眼。${'塔里没有风，石阶被雨泡软了。'.repeat(9)}\n\n`;
const ANSWER = `${PARAGRAPH.repeat(4)}- 第9章那句可以留作暗示。\n- 别让他自己说破。\n\n${PARAGRAPH}`;
/** 100,000 characters. */
const LONG_ANSWER = Array.from({ length: 1000 }, (_, n) =>
  n % 8 === 7 ? '灯还亮着。\n\n' : '潮水退去以后，'.repeat(16),
);
const KEYS = 60;

/** The panel of the assistant with a conversation as long as a year. */
const bench: Bench = async () => {
  const model = await StubModelServer.start();
  const program = Program.start();
  try {
    const page = await program.openBook('退潮以后', [['正文/第1章.md', '台风走后。\n']]);
    await page.locator('.cm-content').waitFor();
    model.fallback = () => ({ text: ANSWER });
    await talk(page, model);

    const work = await meterWork(page, 'TaskDuration');
    const opened: number[] = [];
    for (let run = 0; run < 5; run++) {
      await page.getByRole('button', { name: '卡片', exact: true }).click();
      await page.getByLabel('随书卡片盒').waitFor();
      const before = await work();
      await page.evaluate(openConversation);
      opened.push((await work()) - before);
    }

    const scripts = await meterWork(page, 'ScriptDuration');
    await page.getByRole('textbox', { name: '消息' }).click();
    const beforeKeys = await scripts();
    for (let key = 0; key < KEYS; key++) await page.keyboard.press('a', { delay: 20 });
    const keyMs = ((await scripts()) - beforeKeys) / KEYS;

    // By now the earlier messages have been parsed.
    await setTimeout(2000);
    const alone = await typeInChapter(page);
    model.script.push({ text: LONG_ANSWER, delay: 5 });
    await page.getByRole('textbox', { name: '消息' }).press('Enter');
    await page.locator('.stream-cursor').waitFor();
    const beside = await typeInChapter(page);
    if ((await page.locator('.stream-cursor').count()) === 0) throw new Error('the answer has ended too early');

    return [
      { what: 'work to open a conversation of 300 long messages', ms: median(opened), ...limit(200) },
      { what: 'scripts for a key in the next question', ms: keyMs, ...limit(8) },
      {
        what: 'show a key typed in a chapter while an answer of 100,000 characters streams',
        ms: beside,
        floor: 'without it',
        floorMs: alone,
        atMost: 1.5,
      },
    ];
  } finally {
    await program.stop();
    await model.close();
  }
};

export default bench;

async function talk(page: Page, { connection }: StubModelServer): Promise<void> {
  await page.evaluate(
    async ({ connection, count }) => {
      const { settings, assistant, workspace } = novelApi!;
      await settings.saveApiConnection({ ...connection, applyTo: 'assistant' });
      const answer = await workspace.refresh();
      const book = answer.ok ? answer.data?.books[0] : undefined;
      for (let n = 0; n < count; n++) {
        await assistant.send({ bookId: book?.id, bookRoot: book?.bookRoot, text: `第${n}个问题` });
      }
    },
    { connection, count: QUESTIONS },
  );
}

/** The time from a key to the frame that shows it; the 95th percentile. */
async function typeInChapter(page: Page): Promise<number> {
  await page.locator('.cm-content').click();
  const times = await watchKeys(page);
  for (let key = 0; key < KEYS; key++) await Promise.all([page.keyboard.press('a'), setTimeout(60)]);
  await times.evaluate((times) => times.stop());
  return p95(await times.jsonValue());
}

/** Resolves when the conversation has been painted. */
const openConversation = () =>
  new Promise<void>((resolve) => {
    const painted = () => requestAnimationFrame(() => window.setTimeout(resolve));
    const look = () => (document.querySelector('.timeline') ? painted() : requestAnimationFrame(look));
    document.querySelector<HTMLElement>('.rail-button[title="AI 创作助手"]')!.click();
    look();
  });
