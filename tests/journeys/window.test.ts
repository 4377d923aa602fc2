import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PAGE_WORLD } from '#shared/page-channel';
import { Program } from './harness';

let program: Program;
let page: Page;

beforeAll(async () => {
  program = await Program.start();
  page = await program.mainPage();
});
afterAll(() => program?.stop());

test('the page reaches the back end through novelApi', async () => {
  const info = await page.evaluate(() => window.novelApi?.getAppInfo());
  expect(info).toMatchObject({ ok: true, data: { appName: '岫檀铃', platform: process.platform } });
});

test('a frame inside the page has no bridge, and is refused when it gets hold of the raw channel', async () => {
  await page.evaluate(() => {
    const frame = document.createElement('iframe');
    frame.srcdoc = '<p>another page</p>';
    document.body.append(frame);
  });
  const frame = page.frameLocator('iframe');
  await frame.getByText('another page').waitFor();
  expect(await frame.locator('body').evaluate(() => 'novelApi' in window)).toBe(false);

  const session = await page.context().newCDPSession(page);
  const { frameTree } = await session.send('Page.getFrameTree');
  const innerFrame = frameTree.childFrames?.[0]?.frame.id;
  const innerWorld = new Promise<number>((resolve) => {
    session.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.name === PAGE_WORLD && context.auxData?.frameId === innerFrame) resolve(context.id);
    });
  });
  await session.send('Runtime.enable');
  const { result } = await session.send('Runtime.evaluate', {
    contextId: await innerWorld,
    awaitPromise: true,
    expression: `new Promise((resolve) => {
      receive = (answer) => resolve(JSON.stringify(answer));
      sendToHost(JSON.stringify({ kind: 'request', id: 1, channel: 'workspace:getSettings' }));
    })`,
  });
  expect(JSON.parse(result.value)).toMatchObject({ value: { ok: false, code: 'UNTRUSTED_IPC_FRAME' } });
});
