import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { StubModelServer } from '../stub-model-server';
import { Program } from './harness';

const KEY = 'sk-nobody-may-read-this';

let program: Program;
let server: StubModelServer;
afterEach(async () => {
  await program.stop();
  await server.close();
});

test('a connected model writes into a chapter, also after a restart, and its key is nowhere in clear', async () => {
  server = await StubModelServer.start();
  program = Program.start({ vault: { '长夜/正文/第1章.md': '夜深了。((写雨))' } });
  const endpoint = { ...server.connection, apiKey: KEY };
  const connect = await (await program.mainPage()).evaluate(async (endpoint) => {
    const { settings } = novelApi!;
    const tested = await settings.testApiConnection({ ...endpoint, model: 'm' });
    return [tested, await settings.saveApiConnection({ ...endpoint, applyTo: 'both' })];
  }, endpoint);
  expect(connect).toMatchObject([
    { ok: true, data: { ok: true } },
    { ok: true, data: [{ hasApiKey: true }] },
  ]);
  await program.kill();

  program = Program.start({ home: program.home });
  server.script.push(
    { text: '天亮了。' },
    { text: ['大雨', '倾盆。'] },
    { status: 500, json: { error: { message: `wrong key ${KEY}` } } },
  );
  const page = await program.mainPage();
  await page.getByText('长夜').first().waitFor();
  const answers = await page.evaluate(async () => {
    const request = { requestId: 'a', chapterText: '夜深了。((写雨))', from: 4, to: 10 };
    await novelApi!.expansion.generate(request);
    // Whoever listens from now on hears nothing of what was written before.
    const chunks: string[] = [];
    novelApi!.onExpansionChunk(({ accumulated }) => chunks.push(accumulated));
    const written = await novelApi!.expansion.generate(request);
    return [
      written,
      chunks,
      await novelApi!.expansion.generate(request),
      await novelApi!.settings.listApiConnections(),
    ];
  });
  expect(answers).toMatchObject([
    { ok: true, data: { text: '大雨倾盆。' } },
    ['大雨', '大雨倾盆。', '大雨倾盆。'],
    { ok: false, code: 'EXPAND_NETWORK' },
    { ok: true, data: [{ maskedApiKey: 'sk-n***this' }] },
  ]);
  expect(server.chats.map(({ headers }) => headers.authorization)).toEqual(Array(4).fill(`Bearer ${KEY}`));

  expect(JSON.stringify(answers) + program.output).not.toContain(KEY);
  const files = readdirSync(program.home, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const telling = files.filter((file) => readFileSync(join(file.parentPath, file.name)).includes(KEY));
  expect(telling.map(({ name }) => name)).toEqual([]);
});
