import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Program } from './harness';

let program: Program;
beforeAll(() => {
  program = Program.start();
});
afterAll(() => program?.stop());

test('a chapter goes back to what it was, and what it was a moment ago can be had back too', async () => {
  const page = await program.openBook('渡口', [['正文/第1章.md', '雪落了一夜。\n\n渡口没有船。\n']]);
  const chapter = join(program.documents, '渡口/正文/第1章.md');

  const editor = page.locator('.cm-content');
  const write = async (text: string) => {
    await editor.click();
    await page.keyboard.press('ControlOrMeta+Home');
    await page.keyboard.type(text);
  };
  await write('天亮以前，');
  await page.keyboard.press('ControlOrMeta+s');
  await program.until('saved text', () => readFileSync(chapter, 'utf8').startsWith('天亮以前，'));
  await write('没有人知道，');

  const opener = page.getByRole('button', { name: '历史快照', exact: true });
  await opener.click();
  const drawer = page.getByRole('complementary', { name: '本章历史快照' });
  await drawer.getByRole('button', { name: '手动保存' }).and(page.locator(':focus')).waitFor();
  await drawer.getByText('没有人知道，', { exact: true }).waitFor();
  const copied = await drawer.getByLabel('与当前稿对比').evaluate((diff) => {
    getSelection()!.selectAllChildren(diff);
    const clipboardData = new DataTransfer();
    diff.dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }));
    return ['text/plain', 'text/html'].map((type) => clipboardData.getData(type));
  });
  expect(copied).toEqual([
    '没有人知道，天亮以前，雪落了一夜。\n天亮以前，雪落了一夜。\n\n渡口没有船。',
    '<div>没有人知道，天亮以前，雪落了一夜。</div><div>天亮以前，雪落了一夜。</div><div><br></div><div>渡口没有船。</div>',
  ]);
  const restore = drawer.getByRole('button', { name: '恢复此版本' });
  await restore.click();
  await drawer.getByText('该版本与当前编辑器正文完全一致。').waitFor();
  await restore.and(page.locator(':focus')).waitFor();
  expect(readFileSync(chapter, 'utf8')).toBe('天亮以前，雪落了一夜。\n\n渡口没有船。\n');
  expect(await editor.innerText()).not.toContain('没有人知道');

  await drawer.getByRole('button', { name: '恢复前自动备份' }).first().click();
  await drawer.getByText('与当前稿对比（-1 / +1 行）').waitFor();
  await restore.click();
  await editor.getByText('没有人知道，天亮以前，雪落了一夜。').waitFor();
  await page.keyboard.press('Escape');
  await drawer.waitFor({ state: 'detached' });
  await editor.and(page.locator(':focus')).waitFor();
});
