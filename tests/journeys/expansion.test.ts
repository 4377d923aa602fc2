import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { StubModelServer } from '../stub-model-server';
import { heardFrom, seriousFaults } from './accessibility';
import { Program } from './harness';

const CHAPTER = '夜航/正文/第一章.md';
const TEXT = '雨下了一夜。((写雨夜打斗))\n\n天亮了。\n';
const KEY = 'sk-journey-4c1e7a02d83b9f2c';

let model: StubModelServer;
let program: Program;
let page: Page;

const button = (name: string) => page.getByRole('button', { name, exact: true });
const bar = () => page.getByRole('region', { name: 'AI 扩写内联预览控制栏' });
const isFocused = (place: Locator) => place.evaluate((element) => element === document.activeElement);

/** Puts the caret into the prompt and asks for its passage. */
async function expand(): Promise<void> {
  await page.locator('.cm-line', { hasText: '写雨夜打斗' }).click();
  await page.keyboard.press('Home');
  for (let i = 0; i < 9; i++) await page.keyboard.press('ArrowRight');
  await page.keyboard.press('Alt+e');
}

beforeAll(async () => {
  model = await StubModelServer.start();
  program = Program.start({ vault: { [CHAPTER]: TEXT, '夜航/人物/沈砚.md': '剑客，左手使刀。\n' } });
  page = await program.mainPage();
  await page.setViewportSize({ width: 1400, height: 880 });
  await page.getByText('夜航').first().click();
  await page.locator('.cm-content').waitFor();
});
afterAll(async () => {
  await program?.stop();
  await model?.close();
});

test('whoever has no model yet is led to the settings, and connects one by the keyboard alone', async () => {
  await expand();
  await bar().getByText('尚未配置 AI 模型').waitFor();
  for (const key of ['Tab', 'Enter']) await page.keyboard.press(key);
  await page.getByText('尚未添加 API 接口').waitFor();
  expect(await seriousFaults(page)).toEqual([]);

  await button('立即添加').focus();
  await page.keyboard.press('Enter');
  await page.keyboard.type('书房的模型');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Tab');
  await page.keyboard.type(model.baseUrl);
  await page.keyboard.press('Tab');
  await page.keyboard.type(KEY);
  await button('获取模型列表').focus();
  await page.keyboard.press('Enter');
  await page.getByRole('checkbox', { name: 'stub-small' }).waitFor();

  model.script.push({ status: 401, json: { error: { message: 'bad key' } } });
  await button('测试连接并保存').focus();
  await page.keyboard.press('Enter');
  await page.getByText('鉴权失败').waitFor();
  expect(await page.getByLabel('接口地址').inputValue()).toBe(model.baseUrl);
  // Working, the button could not have the focus.
  await expect.poll(() => isFocused(button('测试连接并保存'))).toBe(true);
  await page.keyboard.press('Enter');
  await button('删除 书房的模型').waitFor();
  await button('用于正文扩写').click();
  await page.getByText('扩写默认').waitFor();
  expect(await seriousFaults(page)).toEqual([]);
  expect(await page.content()).not.toContain(KEY);
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await button('关闭').click();
});

test('a passage appears in the place of its prompt, is changed and kept, and the file has it only then', async () => {
  let finish = () => {};
  const hold = new Promise<void>((resolve) => (finish = resolve));
  model.script.push({ text: ['刀光一闪，', '雨被劈成两半。'], hold });
  const heard = await heardFrom(page);
  await expand();
  await page.getByText('刀光一闪，雨被劈成两半。').waitFor();
  await page.keyboard.press('Control+End');
  await page.keyboard.type('鸡叫了。');
  finish();
  await bar().getByText('扩写预览').waitFor();
  expect(await heard.jsonValue()).toEqual(['扩写预览：刀光一闪，雨被劈成两半。']);
  expect(await seriousFaults(page)).toEqual([]);
  await page.keyboard.press('Control+s');
  await expect.poll(() => program.read(CHAPTER)).toBe(`${TEXT}鸡叫了。`);

  // The keys leave the text as they always do, and find the buttons for the draft.
  for (const key of ['Escape', 'Tab', 'Tab']) await page.keyboard.press(key);
  expect(await isFocused(button('原位微调'))).toBe(true);
  await page.keyboard.press('Enter');
  const box = page.getByLabel('微调 AI 扩写预览正文');
  await expect.poll(() => isFocused(box)).toBe(true);
  await page.keyboard.type('他没有回头。');
  const short = await box.inputValue();
  await box.fill('长'.repeat(2000));
  for (const key of ['Control+End', 'a', 'b']) await page.keyboard.press(key);
  const [endOfBox, topOfBar] = await Promise.all([box.boundingBox(), bar().boundingBox()]);
  expect(endOfBox!.y + endOfBox!.height - topOfBar!.y).toBeLessThan(40);
  await box.fill(short);
  await page.keyboard.press('Control+Enter');
  const kept = TEXT.replace('((写雨夜打斗))', '刀光一闪，雨被劈成两半。他没有回头。');
  await expect.poll(() => program.read(CHAPTER)).toBe(`${kept}鸡叫了。`);
  await page.keyboard.press('Control+z');
  await expect.poll(() => program.read(CHAPTER)).toBe(`${TEXT}鸡叫了。`);
});

test('the writer shapes a passage in the dialog, and throws it away', async () => {
  await page.locator('.cm-line', { hasText: '写雨夜打斗' }).click();
  await button('扩写快捷设置').click();
  await page.getByRole('combobox', { name: '扩写模型' }).waitFor();
  expect(await seriousFaults(page)).toEqual([]);
  await page.getByRole('combobox', { name: '扩写模型' }).click();
  await page.getByRole('option', { name: 'stub-large' }).click();
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });

  await page.locator('.cm-content').press('F2');
  await page.keyboard.press('Alt+Shift+E');
  await page.getByTitle('沈砚.md（').waitFor();
  await button('添加设定').click();
  await page.getByLabel('检索设定卡标题或路径').press('Escape');
  expect(await isFocused(button('添加设定'))).toBe(true);
  await page.getByLabel('补充要求').fill('只写刀');
  expect(await seriousFaults(page)).toEqual([]);
  model.script.push({ text: '刀。' });
  await page.keyboard.press('Enter');
  await bar().getByText('扩写预览').waitFor();
  expect(JSON.stringify(model.chats.at(-1)?.body)).toContain('只写刀');
  await page.keyboard.press('Escape');
  await page.getByText('再按一次 Esc 放弃').waitFor();
  await page.keyboard.press('Escape');
  await bar().waitFor({ state: 'detached' });
  expect(program.read(CHAPTER)).toContain('((写雨夜打斗))');
});

test('a server that fails, a stop and another window leave the chapter as it was', async () => {
  const message = 'This model does not exist, or you have no access to it. '.repeat(4);
  model.script.push({ status: 400, json: { error: { message } } });
  await expand();
  await button('重试').waitFor();
  const ends = [bar(), button('关闭')].map((place) => place.boundingBox().then((box) => box!.x + box!.width));
  const [endOfBar, endOfButtons] = await Promise.all(ends);
  expect(endOfButtons).toBeLessThan(endOfBar!);
  const never = new Promise(() => {});
  model.script.push({ text: '半句', hold: never });
  await button('重试').click();
  await page.getByText('半句').waitFor();
  await page.keyboard.press('Escape');
  await bar().waitFor({ state: 'detached' });
  await expect.poll(() => model.chats.at(-1)?.aborted).toBe(true);

  model.script.push({ text: '刀。' });
  await page.keyboard.press('Alt+e');
  await bar().getByText('扩写预览').waitFor();
  await page.getByRole('tab', { name: '第一章' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: '弹出为独立副窗口' }).click();
  const other = await program.popout('popout?file=');
  const line = other.locator('.cm-line', { hasText: '写雨夜打斗' });
  await line.click();
  await other.keyboard.press('Home');
  await other.keyboard.type('那年，');
  await page.locator('.cm-line', { hasText: '那年，雨下了一夜。刀。' }).waitFor();

  model.script.push({ text: '剑。' });
  await other.keyboard.press('End');
  for (let bracket = 0; bracket < 2; bracket++) await other.keyboard.press('ArrowLeft');
  await other.keyboard.press('Alt+e');
  await other.locator('.cm-line', { hasText: '那年，雨下了一夜。剑。' }).waitFor();
  await other.getByRole('button', { name: '放弃' }).click();
  await other.keyboard.press('ArrowRight');
  await other.keyboard.press('End');
  await other.keyboard.press('ArrowLeft');
  await other.keyboard.type('！');
  await bar().waitFor({ state: 'detached' });
  await page.getByText('扩写预览已取消（正文被修改）').waitFor();
  await expect.poll(() => program.read(CHAPTER)).toBe(`那年，${TEXT.replace('))', ')！)')}鸡叫了。`);
});
