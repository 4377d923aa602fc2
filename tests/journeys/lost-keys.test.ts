import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, expect, test } from 'vitest';
import { StubModelServer } from '../stub-model-server';
import { seriousFaults } from './accessibility';
import { Program } from './harness';

const CHAPTER = '正文/第1章.md';

let program: Program;
let model: StubModelServer;
let page: Page;
afterEach(async () => {
  await program.stop();
  await model.close();
});

const button = (name: string) => page.getByRole('button', { name, exact: true });
const shot = async (name: string) => {
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/${name}.png` });
};
const vaults = () => readdirSync(program.userData).filter((name) => /^secrets.*\.vault$/.test(name));

async function open(home?: string): Promise<void> {
  program = Program.start(home ? { home } : { vault: { [`长夜/${CHAPTER}`]: '夜深了。\n' } });
  page = await program.mainPage();
  await page.setViewportSize({ width: 1400, height: 880 });
  await page.getByText('长夜').first().click();
  await page.locator('.cm-content').waitFor();
}

/** Lets the assistant write the chapter anew. */
async function rewrite(content: string): Promise<void> {
  // "." is the open book.
  await page.evaluate(() => novelApi!.assistant.setManuscriptPermission({ bookId: '.', enabled: true }));
  model.script.push(
    { toolCalls: [{ name: 'book_write_file', args: { path: CHAPTER, content } }] },
    { text: `写了${content}` },
  );
  await page.getByRole('textbox', { name: '消息' }).fill('改写');
  await button('发送消息').click();
}

test('on a new computer the writer types the keys in again, and the assistant goes on at once', async () => {
  model = await StubModelServer.start();
  await open();
  await page.evaluate(
    (connection) => novelApi!.settings.saveApiConnection({ ...connection, applyTo: 'both' }),
    model.connection,
  );
  await rewrite('雨。');
  await page.getByText('写了雨。').waitFor();
  await button('复制回复').waitFor();
  expect(program.read(`长夜/${CHAPTER}`)).toBe('雨。');
  await program.kill();

  const vault = join(program.userData, 'secrets.vault');
  const lost = readFileSync(vault);
  writeFileSync(`${vault}.key`, Buffer.alloc(32));
  await open(program.home);
  await rewrite('雪。');
  await page
    .getByText(/密钥在这台电脑上解不开了/)
    .first()
    .waitFor();
  await shot('lost-turn');
  model.script.length = 0;
  expect(readFileSync(vault)).toEqual(lost);
  await page.getByRole('button', { name: /设置/ }).first().click();
  await page.getByRole('tab', { name: 'API 接口' }).click();
  await button('重新填写密钥').waitFor();
  await shot('lost-tab');
  expect(await seriousFaults(page)).toEqual([]);
  await button('重新填写密钥').click();
  await shot('lost-ask');
  await button('重新填写').click();
  await button('编辑').click();
  await shot('lost-after');
  await page.getByLabel('API 密钥').fill('k2');
  await button('保存').click();
  await page.getByText(/已配密钥/).waitFor();
  expect(vaults().map((name) => readFileSync(join(program.userData, name)))).toContainEqual(lost);
  await page.keyboard.press('Escape');

  await rewrite('雾。');
  await page.getByText('写了雾。').waitFor();
  await shot('lost-again');
  expect(model.chats.at(-1)!.headers.authorization).toBe('Bearer k2');
  await program.kill();

  await open(program.home);
  await shot('lost-restarted');
  await page.getByRole('button', { name: '撤回' }).last().click();
  await page.getByText('已撤回').waitFor();
  await page.getByRole('button', { name: '撤回' }).click();
  await page.getByText(/找不到修改快照/).waitFor();
  await shot('lost-undo');
  expect(program.read(`长夜/${CHAPTER}`)).toBe('雨。');
});
