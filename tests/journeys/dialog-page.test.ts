/*
 * The built dialog page is opened in a real browser and answered by keys and clicks, as a person
 * would. `usedBy` gives `ownDialogs` a window that is a browser page, lets a scripted person act
 * on it, and returns what the page answers. `pick` wraps this for questions about paths and cuts
 * the test folder off the results. One browser and one folder serve all tests, so whoever creates
 * something in the folder removes it again.
 */
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findBrowser } from '../../host/browser/find';
import { ownDialogs } from '../../host/system/dialogs/own';
import type { PathQuestion } from '../../host/system/dialogs/way';
import { lastingFolder } from '../temporary-folder';
import { seriousFaults } from './accessibility';

let browser: Browser;
let folder: string;

beforeAll(async () => {
  browser = await chromium.launch({ executablePath: findBrowser()! });
  folder = lastingFolder();
  for (const name of ['第10卷', '第2卷']) mkdirSync(join(folder, name));
  // Each name stands for a case: an extension in capitals, a kind that is filtered out, a hidden
  // file, and markup that must be shown as text. The numbered folders above tell numeric from
  // alphabetic order.
  for (const name of ['a.txt', 'B.TXT', 'c.png', '.hidden.txt', '<b>.txt']) writeFileSync(join(folder, name), '');
});
afterAll(async () => {
  await browser?.close();
  rmSync(folder, { recursive: true, force: true });
});

/** Dialogs whose windows are pages of this browser, each used by the given person. */
const usedBy = (person: (page: Page) => Promise<void>) =>
  ownDialogs(async ({ width, height, onAsk }) => {
    const page = await browser.newPage({ viewport: { width, height } });
    // The page calls `answer` to finish, which resolves this promise. Both functions are exposed
    // before `goto`, so the page's scripts find them when they start.
    const answered = new Promise((resolve) => page.exposeFunction('answer', resolve));
    await page.exposeFunction('ask', onAsk!);
    await page.goto(pathToFileURL(join(import.meta.dirname, '../../dist/dialog/index.html')).href);
    await person(page);
    const answer = await answered;
    await page.close();
    return answer;
  });

const pick = async (question: Partial<PathQuestion>, person: (page: Page) => Promise<void>) => {
  // The given question comes last in the spread and overrides these defaults.
  const whole: PathQuestion = { kind: 'open', title: '', filters: [], multiple: false, folder, name: '', ...question };
  const paths = await usedBy(async (page) => {
    // Keys pressed before the folder is listed would be lost.
    await page.locator('option').first().waitFor();
    await person(page);
  }).askPaths(whole, null);
  // The test folder itself becomes an empty string, and `/第2卷` is a folder inside it.
  return paths.map((path) => path.replace(folder, ''));
};
const keys =
  (...pressed: string[]) =>
  async (page: Page) => {
    for (const key of pressed) await page.keyboard.press(key);
  };
const filters = [{ name: '纯文本文件', extensions: ['txt'] }];
const atFolder = (page: Page, end: string) =>
  page.waitForFunction((end) => document.querySelector('input')?.value.endsWith(end), end);

test('the keyboard alone answers a message', async () => {
  const message = {
    type: 'warning',
    title: '',
    message: '<b>强制关闭？',
    buttons: ['继续等待', '强制关闭'],
    defaultButton: 0,
    cancelButton: 0,
  } as const;
  const answer = (...pressed: string[]) =>
    usedBy(async (page) => {
      await page.getByText('<b>强制关闭？').waitFor();
      expect(await seriousFaults(page)).toEqual([]);
      await keys(...pressed)(page);
    }).askButton(message, null);
  expect(await answer('Enter')).toBe(0);
  expect(await answer('Tab', 'Enter')).toBe(1);
  // Escape gives null and not the index in `cancelButton`, so the caller can tell it from a
  // pressed button.
  expect(await answer('Escape')).toBeNull();
});

test('folders are chosen, entered and left by keys', async () => {
  expect(await pick({ kind: 'folder' }, keys('Enter'))).toEqual(['']);
  // The first entry is `第2卷`, since 2 sorts before 10. Without an arrow key, Enter takes the open
  // folder itself.
  expect(await pick({ kind: 'folder' }, keys('ArrowDown', 'Enter'))).toEqual(['/第2卷']);
  expect(await pick({ kind: 'folder' }, keys('ArrowDown', 'Escape'))).toEqual([]);
  const inAndOut = async (page: Page) => {
    // End goes to the last entry, `第10卷`, and ArrowRight enters it. Waiting for the path keeps
    // Backspace from coming too early.
    await keys('End', 'ArrowRight')(page);
    await atFolder(page, '第10卷');
    await keys('Backspace')(page);
    await atFolder(page, folder);
    await keys('Enter')(page);
  };
  expect(await pick({ kind: 'folder' }, inAndOut)).toEqual(['']);
});

test('a new folder is made and chosen', async () => {
  const create = async (page: Page) => {
    await page.getByText('新建文件夹').click();
    // A name that leads out of the folder must be marked invalid and create nothing, as checked at
    // the end.
    await page.keyboard.type('../外面');
    await keys('Enter')(page);
    await page.locator('[aria-invalid=true]').fill('新书');
    await keys('Enter')(page);
    await atFolder(page, '新书');
    await page.getByText('选择此文件夹').click();
  };
  expect(await pick({ kind: 'folder' }, create)).toEqual(['/新书']);
  expect(existsSync(join(folder, '../外面'))).toBe(false);
  // The next test compares the complete list of entries.
  rmSync(join(folder, '新书'), { recursive: true });
});

test('only files of the wanted kinds are shown, and several can be taken', async () => {
  const all = async (page: Page) => {
    expect(await page.locator('option').allTextContents()).toEqual(['第2卷', '第10卷', '<b>.txt', 'a.txt', 'B.TXT']);
    // From `B.TXT` at the end the selection grows up to `a.txt`, yet the paths come back in the
    // order of the list.
    await keys('End', 'Shift+ArrowUp', 'Enter')(page);
  };
  expect(await pick({ filters, multiple: true }, all)).toEqual(['/a.txt', '/B.TXT']);
});

test('a name is typed over the proposed one, and an existing file is replaced only when told', async () => {
  const type = async (page: Page) => {
    // Typing replaces the proposed `书名`, and the result still ends in `.txt`.
    await page.keyboard.type('长夜');
    await keys('Enter')(page);
  };
  expect(await pick({ kind: 'save', name: '书名.txt', filters }, type)).toEqual(['/长夜.txt']);
  const replace = async (page: Page) => {
    await keys('Enter')(page);
    await page.getByText('要替换它吗').waitFor();
    // Enter once more must not replace.
    await keys('Enter', 'Enter')(page);
    // `exact` is needed because the question above contains the same word.
    await page.getByText('替换', { exact: true }).click();
  };
  expect(await pick({ kind: 'save', name: 'a.txt', filters }, replace)).toEqual(['/a.txt']);
});
