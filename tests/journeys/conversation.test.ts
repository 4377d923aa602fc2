import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { StubModelServer } from '../stub-model-server';
import { seriousFaults } from './accessibility';
import { Program } from './harness';

const CHAPTER = '退潮以后/正文/第12章 借灯.md';
const TEXT = '“我不点灯，”她终于说，“我只上去看一眼。”\n';

let model: StubModelServer;
let program: Program;
let page: Page;

const button = (name: string) => page.getByRole('button', { name, exact: true });
const field = () => page.getByRole('textbox', { name: '消息' });
const replies = () => page.locator('.reply');
const shot = async (name: string) => {
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/${name}.png` });
};

/** A promise and what resolves it. */
function held(): [Promise<void>, () => void] {
  let release = () => {};
  return [new Promise<void>((resolve) => (release = resolve)), () => release()];
}

async function ask(text: string): Promise<void> {
  await field().fill(text);
  await button('发送消息').click();
}

beforeAll(async () => {
  model = await StubModelServer.start();
  program = Program.start({ vault: { [CHAPTER]: TEXT, '退潮以后/人物/温伯.md': '守灯塔的老人。\n' } });
  page = await program.mainPage();
  await page.setViewportSize({ width: 1400, height: 880 });
  await page.evaluate(async (baseUrl) => {
    const { settings } = novelApi!;
    const connection = {
      name: '常用接口',
      protocol: 'openai',
      baseUrl,
      apiKey: 'k',
      defaultModel: 'stub-large',
    } as const;
    await settings.saveApiConnection({ ...connection, enabledModels: ['stub-large', 'stub-small'], applyTo: 'both' });
  }, model.baseUrl);
  await page.getByText('退潮以后').first().click();
  await page.locator('.cm-content').waitFor();
});
afterAll(async () => {
  await program?.stop();
  await model?.close();
});

test('a question is answered piece by piece', async () => {
  await shot('empty');
  const [rest, release] = held();
  model.script.push({ thinking: '他为什么不上塔？', text: ['他不是不肯，', '是**上不去**。'], hold: rest });
  await ask('温伯为什么不上塔？');
  await page.getByText('是上不去。').waitFor();
  await shot('live');
  release();
  await button('复制回复').waitFor();
  await shot('answered');
  expect(await replies().count()).toBe(1);
  expect(await seriousFaults(page)).toEqual([]);
});
