import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, describe, expect, onTestFinished, test } from 'vitest';
import { temporaryFolder } from '../temporary-folder';
import { Program } from './harness';
import { Screen } from './screen';

const CHAPTERS = ['第02章_借灯', '第05章_还灯'];
const PICKER = '选择本地作品或书库文件夹';

let screen: Screen;
let program: Program;
let main: Page;

/** The whole page can be seen: neither the browser nor another window lies over it. */
const isSeen = (page: Page) => expect.poll(() => screen.differsFrom(page), { timeout: 20_000 }).toBe(0);

describe.skipIf(!Screen.isInstalled)('in a visible window', () => {
  beforeAll(async () => {
    screen = await Screen.open();
    const vault = Object.fromEntries(CHAPTERS.map((chapter) => [`退潮以后/正文/${chapter}.md`, '台风走后']));
    program = Program.start({ screen, dialogs: 'shown', vault, settings: { autoSaveEnabled: false } });
  });
  beforeEach(async () => {
    main = await program.mainPage();
  });
  afterAll(async () => {
    await program?.stop();
    screen?.close();
  });

  test('a dialog stays before its window, and no key lets the browser into it', async () => {
    const opener = await screen.find(main.getByText('导入本地作品'));
    await program.letGo();
    await screen.click(opener);
    await expect.poll(() => screen.titleInFront()).toBe(PICKER);
    // It comes to the front once more when it has loaded.
    await (await program.dialog(PICKER)).getByText('书库').waitFor();
    await program.letGo();
    await screen.turnTo('岫檀铃');
    await expect.poll(() => screen.titleInFront()).toBe(PICKER);
    const picker = await program.dialog(PICKER);
    await screen.press('F12', 'ctrl+p', 'ctrl+t');
    await isSeen(picker);
    await screen.press('Escape');
    await expect.poll(() => picker.isClosed()).toBe(true);
    await isSeen(await program.mainPage());
  });

  test('a text field has a menu of its own, by which text comes from the clipboard', async () => {
    await main.getByText('新建作品').click();
    const name = main.getByLabel('作品名称');
    await name.fill('潮');
    await name.selectText();
    await screen.click(await screen.find(name), 3);
    await main.getByRole('menuitem', { name: '剪切' }).waitFor();
    await isSeen(main);
    await main.getByRole('menuitem', { name: '剪切' }).click();
    await expect.poll(() => name.inputValue()).toBe('');
    for (const text of ['潮', '潮潮']) {
      await screen.click(await screen.find(name), 3);
      await main.getByRole('menuitem', { name: '粘贴' }).click();
      await expect.poll(() => name.inputValue()).toBe(text);
    }
    // From a PDF comes more than one sees, with which a text could not be saved, or found.
    await main.evaluate(() => navigator.clipboard.writeText('\0⽉'));
    await name.press('Control+v');
    await expect.poll(() => name.inputValue()).toBe('潮潮月');
    // The first Escape is for the menu, the second for the dialog beneath.
    await screen.click(await screen.find(name), 3);
    await main.getByRole('menu').waitFor();
    await screen.press('Escape');
    await main.getByRole('menu').waitFor({ state: 'detached' });
    expect(await name.isVisible()).toBe(true);
    await screen.press('Escape');
    await name.waitFor({ state: 'detached' });
  });

  test('windows of their own stand beside one another', async () => {
    await main.getByTitle('打开《退潮以后》').click();
    const places: number[] = [];
    for (const chapter of CHAPTERS) {
      await main.getByRole('treeitem', { name: chapter }).dblclick();
      await main.getByRole('tab', { name: chapter }).click({ button: 'right' });
      await main.getByRole('menuitem', { name: '弹出为独立副窗口' }).click();
      const popout = await program.popout(`popout?file=${encodeURIComponent(`正文/${chapter}.md`)}`);
      await popout.locator('.cm-content').waitFor();
      await isSeen(popout);
      places.push(await popout.evaluate(() => screenX));
    }
    expect(places[1]).toBeGreaterThan(places[0]!);
  });

  test('whoever looks for a document while writing a message can go on writing it', async () => {
    await screen.turnTo('岫檀铃');
    const message = main.getByLabel('消息', { exact: true });
    await screen.click(await screen.find(message));
    await screen.press('a', 'ctrl+p');
    await main.getByRole('dialog').waitFor();
    await screen.press('Escape');
    await main.getByRole('dialog').waitFor({ state: 'detached' });
    await screen.press('b');
    await expect.poll(() => message.inputValue()).toBe('ab');
  });

  test('who looks something up in another window while naming a chapter goes on with the name', async () => {
    const title = () => main.getByLabel('文档标题（同步文件名）');
    await screen.click(await screen.find(title()));
    await program.letGo();
    await screen.press('End', 'a');
    await screen.turnTo('第05章_还灯 - 岫檀铃');
    await screen.turnTo('岫檀铃');
    await screen.press('b');
    main = await program.mainPage();
    await expect.poll(() => title().inputValue()).toBe('第05章_还灯ab');
    await screen.press('Escape');
  });

  test('who closes the window with the keyboard is asked about unsaved text, and sees the question', async () => {
    await main.locator('.cm-content').click();
    await main.keyboard.type('潮水退尽');
    await screen.turnTo('岫檀铃');
    await screen.press('alt+F4');
    await main.getByRole('dialog', { name: '关闭窗口前保存未保存修改' }).waitFor();
    await isSeen(main);
  });

  // On a busy computer the bare window may be seen for a moment. With the fault it was at each start.
  test('in the dark theme, a window is dark from its first moment', { retry: 2 }, async () => {
    const frames = temporaryFolder();
    const screen = await Screen.open(800, 600, frames);
    const first = Program.start({ screen, settings: { theme: 'dark' } });
    await (await first.mainPage()).getByText('全部作品').waitFor();
    first.process.kill();
    await first.exitCode();
    // The picture ends the file, with four bytes for each point. This is the blue of one on the lower left.
    const light = () => readFileSync(join(frames, 'Xvfb_screen0')).at(-4 * 200 * 800 + 4 * 100)!;
    await expect.poll(light).toBe(0);

    const program = Program.start({ screen, home: first.home });
    onTestFinished(() => program.stop().finally(() => screen.close()));
    const shelf = program.mainPage().then((page) => page.getByText('全部作品').waitFor());
    let lightest = 0;
    while (await Promise.race([shelf.then(() => false), setTimeout(5, true)])) lightest = Math.max(lightest, light());
    expect(lightest).toBeLessThan(0x80);
  });
});
