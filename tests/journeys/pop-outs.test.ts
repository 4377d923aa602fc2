import { appendFileSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { seriousFaults } from './accessibility';
import { Program, type ProgramOptions } from './harness';

let program: Program;
let main: Page;
let popout: Page;

const onDisk = (name: string) => program.read(`退潮以后/正文/${name}`);
const saved = (name: string, text: string) => expect.poll(() => onDisk(name), { timeout: 10_000 }).toBe(text);
const text = (page: Page) => page.locator('.cm-content');
const shows = (page: Page, words: string) => text(page).getByText(words).waitFor();
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const asks = (page: Page, title: string) => page.getByRole('dialog', { name: title }).waitFor();

async function write(page: Page, words: string): Promise<void> {
  await text(page).click();
  await page.keyboard.press('Control+End');
  await page.keyboard.type(words);
}

async function open(options: ProgramOptions): Promise<void> {
  program = Program.start(options);
  await openBook();
}

async function openBook(): Promise<void> {
  main = await program.mainPage();
  await main.getByText('退潮以后').first().click();
  await text(main).waitFor();
}

async function popOut(tab: string): Promise<void> {
  await button(main, `弹出 ${tab} 为独立副窗口`).click();
  popout = await program.popout('popout?file=');
  await popout.locator('.cm-content:focus').waitFor();
}

beforeAll(() =>
  open({
    vault: {
      '退潮以后/正文/第02章_借灯.md': '台风走后',
      '退潮以后/正文/第05章_还灯.md': '潮水退尽',
      '退潮以后/设定/台风.md': '',
      '青峦记/正文/第1章 入山.md': '山门外落着雨。',
    },
  }),
);
afterAll(() => program?.stop());

test('a chapter that is open in two windows is written in both, while it gets another name and number', async () => {
  const autosave = (autoSaveEnabled: boolean) =>
    main.evaluate((patch) => window.novelApi!.settings.updateApp(patch), { autoSaveEnabled });
  await write(main, '，没有了');
  await autosave(false);
  // As long as a hand needs from the keys to the button.
  await main.waitForTimeout(300);
  await popOut('第02章_借灯');
  // There the writer goes on at the same place.
  expect(await popout.evaluate(() => getSelection()!.focusOffset)).toBeGreaterThan(0);
  await autosave(true);
  await main.keyboard.press('Backspace');
  await main.keyboard.type('来电。');
  await shows(popout, '没有来电。');
  await write(popout, '船都进了港。');
  await shows(main, '船都进了港。');

  await main.getByLabel('文档标题（同步文件名）').fill('第02章_灯下');
  await write(popout, '缆绳');
  await main.keyboard.press('Enter');
  await popout.getByRole('heading', { name: '正文/第02章_灯下' }).waitFor();
  await popout.keyboard.type('一根压着一根。');
  await saved('第02章_灯下.md', '台风走后，没有来电。船都进了港。缆绳一根压着一根。');

  await main.getByRole('treeitem', { name: '正文' }).click({ button: 'right' });
  await main.getByRole('menuitem', { name: /规范化章节/ }).click();
  await popout.getByRole('heading', { name: '正文/第01章_灯下' }).waitFor();
  expect(await popout.title()).toBe('第01章_灯下 - 岫檀铃');
  await popout.getByText('出链 1').waitFor();
  expect(await seriousFaults(popout)).toEqual([]);

  // Only the main window renames it. Whoever tries to in the other one keeps the text.
  await popout.getByRole('heading', { name: '第01章_灯下', exact: true }).click();
  // The text gets the focus back from what has no use for it.
  await popout.waitForTimeout(100);
  await popout.keyboard.press('Control+a');
  await popout.keyboard.type('还灯');
  await shows(popout, '台风走后');
});

test('what is chosen in one window holds in the other', async () => {
  await button(main, '切换打字机居中滚动').click();
  await popout.getByRole('button', { name: '切换打字机居中滚动', pressed: true }).waitFor();
  await button(popout, '切换打字机居中滚动').click();
  await main.getByRole('button', { name: '切换打字机居中滚动', pressed: false }).waitFor();

  await button(popout, '扩写快捷设置').click();
  await button(popout, '长段').click();
  await button(main, '扩写快捷设置').click();
  await main.getByRole('button', { name: '长段', pressed: true }).waitFor();
  for (const page of [popout, main]) await page.keyboard.press('Escape');
});

test('who turns to a pop-out finds what another program has written, also while the main window has another book', async () => {
  await main.evaluate(() => novelApi!.window.openBoardPopout({}));
  const board = await program.popout('popout-board');
  await board.getByRole('tab', { name: '主故事线' }).waitFor();
  await button(main, '书架').click();
  await main.getByTitle('打开《青峦记》').click();
  await shows(main, '山门外');
  appendFileSync(join(program.vault, '退潮以后/正文/第01章_灯下.md'), '岸上有人。');
  appendFileSync(join(program.vault, '退潮以后/设定/缆绳.md'), '旧船上的。');
  await popout.evaluate(() => dispatchEvent(new Event('focus')));
  await shows(popout, '岸上有人。');
  await popout.getByText('出链 2').waitFor();
  await text(popout).press('Alt+l');
  await popout.getByText('选区到《青峦记》的助手').waitFor();
  await main.getByTitle('《退潮以后》正文/第01章_灯下.md').waitFor();

  const pages = [{ id: 'p', name: '外海', edgeStyle: 'polyline', frames: [], placements: [], edges: [] }];
  const stored = JSON.stringify({ version: 3, updatedAt: '2026-01-01T00:00:00.000Z', activePageId: 'p', pages });
  writeFileSync(join(program.vault, '退潮以后/.quilvane/board.json'), stored);
  await board.evaluate(() => dispatchEvent(new Event('focus')));
  await board.getByRole('tab', { name: '外海' }).waitFor();
  await board.close();
  await button(main, '书架').click();
  await main.getByTitle('打开《退潮以后》').click();
  await shows(main, '岸上有人。');
});

test('a pop-out asks about unsaved text before it closes, and keeps it', async () => {
  await write(popout, '风一松，');
  await popout.evaluate(() => void novelApi!.window.close());
  await asks(popout, '关闭副窗口前保存未保存修改');
  await button(popout, '保存并关闭').click();
  await program.until('closed pop-out', () => popout.isClosed());
  expect(onDisk('第01章_灯下.md')).toMatch(/风一松，$/);
  await shows(main, '风一松，');
  program.process.kill('SIGTERM');
  expect(await program.exitCode()).toBe(0);
});

test('text that nobody has saved outlives a crash of its windows, under the new name of its document', async () => {
  await open({ home: program.home, settings: { autoSaveEnabled: false } });
  await popOut('第01章_灯下');
  await main.getByLabel('文档标题（同步文件名）').fill('第01章_借火');
  await main.keyboard.press('Enter');
  await popout.getByRole('heading', { name: '正文/第01章_借火' }).waitFor();
  await write(popout, '整排船叹气。');
  const drafts = join(program.userData, 'draft-recovery');
  // Files of another name are still being written.
  const written = () => readdirSync(drafts).filter((name) => name.endsWith('.json'));
  await program.until('draft', () =>
    written().some((name) => readFileSync(join(drafts, name), 'utf8').includes('整排船叹气。')),
  );
  process.kill(await program.browserPid(), 'SIGKILL');
  popout = await program.popout('popout?file=');
  await button(popout, '恢复草稿').click();
  await shows(popout, '整排船叹气。');
});

test('a quit asks both windows; called off in one, it frees the other', async () => {
  // After the crash the window has returned to its book.
  main = await program.mainPage();
  await main.getByRole('treeitem', { name: /还灯/ }).dblclick();
  await shows(main, '潮水退尽');
  await write(main, '，石头露了出来。');
  // Under npm, one keystroke in the terminal arrives twice.
  program.process.kill('SIGINT');
  program.process.kill('SIGINT');
  await asks(main, '退出前保存未保存修改');
  await button(main, '保存全部并退出').click();
  await asks(popout, '退出前保存未保存修改');
  await main.getByText('正在等待其他窗口确认退出…').waitFor();
  await button(popout, '取消').click();
  await main.getByText('正在等待其他窗口确认退出…').waitFor({ state: 'detached' });

  await write(main, '灯还亮着。');
  program.process.kill('SIGINT');
  await asks(main, '退出前保存未保存修改');
  await button(main, '保存全部并退出').click();
  await asks(popout, '退出前保存未保存修改');
  await button(popout, '保存并退出').click();
  expect(await program.exitCode()).toBe(0);
  expect(onDisk('第02章_还灯.md')).toBe('潮水退尽，石头露了出来。灯还亮着。');
  expect(onDisk('第01章_借火.md')).toMatch(/风一松，整排船叹气。$/);
});
