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
  await field().click();
  await page.keyboard.insertText(text);
  await page.keyboard.press('Enter');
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

test('the next question is typed while an answer streams, and stays when it ends', async () => {
  await shot('empty');
  const [rest, release] = held();
  model.script.push({ thinking: '他为什么不上塔？', text: ['他不是不肯，', '是**上不去**。'], hold: rest });
  await ask('温伯为什么不上塔？');
  await page.getByText('是上不去。').waitFor();
  expect(await field().inputValue()).toBe('');
  await page.keyboard.type('那阿葵呢？');
  await page.keyboard.press('Enter');
  await shot('live');
  release();
  await button('复制回复').waitFor();
  await shot('answered');
  expect(await field().inputValue()).toBe('那阿葵呢？');
  expect(await replies().count()).toBe(1);
  expect(await page.evaluate(() => document.activeElement?.ariaLabel)).toBe('消息');
  expect(await seriousFaults(page)).toEqual([]);
});

test('popups', async () => {
  await field().fill('');
  await page.keyboard.type('/');
  await shot('slash');
  await page.keyboard.press('Escape');
  await field().fill('');
  await page.keyboard.type('看看 @温');
  await shot('mention');
  await page.keyboard.press('Tab');
  expect(await field().inputValue()).toBe('看看 @人物/温伯.md ');
  await page.getByTitle('创作模式').click();
  await shot('modes');
  await page.keyboard.press('Escape');
  await button('正文只读').click();
  await shot('permit');
  await button('取消').click();
  await page.getByTitle('点击勾选当前作品挂载').click();
  await shot('knowledge');
  await page.keyboard.press('Escape');
});
