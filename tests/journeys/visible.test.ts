import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { Program } from './harness';
import { Screen } from './screen';

let screen: Screen;
let program: Program;
let main: Page;

/** Nothing but the page can be seen where it lies. */
const seenWhole = (page: Page) => expect.poll(() => screen.differsFrom(page), { timeout: 20_000 }).toBe(0);

describe.skipIf(!Screen.isInstalled)('in a visible window', () => {
  beforeAll(async () => {
    screen = await Screen.open();
    program = Program.start({ screen, dialogs: 'shown', vault: { '退潮以后/正文/第02章_借灯.md': '台风走后' } });
    main = await program.mainPage();
  });
  afterAll(async () => {
    await program?.stop();
    screen?.close();
  });

  test('the screen shows the shelf, and nothing of the browser', async () => {
    await main.getByText('退潮以后').first().waitFor();
    await seenWhole(main);
  });
});
