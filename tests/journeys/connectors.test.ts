/*
 * These journeys drive the running program through its page, to see how connectors to a writer's
 * own sources are added, described and queried. Before each test a stub model server and a fresh
 * program start, and the page is given the model connection and opens the vault. A test queues the
 * model's replies in `model.script`, calls the program through `novelApi`, and reads what the
 * model was sent from `model.chats`. Servers that a test opens put their closers in `closing`,
 * which are run after the program has stopped.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { KbConnectorInput } from '#shared/records/connectors';
import { serveNotes } from '../connectors/notes-server.mjs';
import { StubModelServer } from '../stub-model-server';
import { lastingFolder } from '../temporary-folder';
import { Program } from './harness';

const NOTES_PROGRAM = join(import.meta.dirname, '../connectors/notes-server.mjs');

let program: Program;
let page: Page;
let model: StubModelServer;
let book: string;
/**
 * Filled by the tests and by `serve`. It is drained with `splice(0)`, so the next test begins with
 * an empty list and closes nothing twice.
 */
const closing: (() => unknown)[] = [];

beforeEach(async () => {
  model = await StubModelServer.start();
  const home = lastingFolder();
  program = Program.start({ home, vault: { '长夜/正文/第1章.md': '夜深了。' } });
  page = await program.mainPage();
  book = join(program.vault, '长夜');
  await page.evaluate(
    async ([connection, vault]) => {
      await novelApi!.settings.saveApiConnection({ ...connection, applyTo: 'assistant' });
      await novelApi!.workspace.open(vault);
    },
    [model.connection, program.vault] as const,
  );
});
afterEach(async () => {
  // The program goes first, so that the model and the source servers are not closed while it may
  // still be calling them.
  await program.stop();
  await model.close();
  for (const close of closing.splice(0)) await close();
});

async function serve(answer: RequestListener): Promise<string> {
  const server = createServer(answer);
  // Port 0 lets the system choose a free port. It is known only once `listen` has called back,
  // which is why the address is read after this line.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  closing.push(() => {
    // `close` alone waits for open responses, and the endless one of the last test would keep the
    // server alive.
    server.closeAllConnections();
    server.close();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/find`;
}

/** Adds a connector for the book and returns its id. */
const add = (input: KbConnectorInput) =>
  page.evaluate(
    async (input) => {
      // The input is serialized into the page. An error thrown there rejects the `evaluate` here,
      // so a refused connector fails the test at once instead of giving an undefined id.
      const added = await novelApi!.kbConnector.add(input);
      if (!added.ok) throw new Error(added.error);
      return added.data.connector.id;
    },
    { ...input, bookKey: book, enableForBook: true },
  );
/**
 * Unlike `add`, this hands back the whole result, because the last test compares the errors of
 * onboardings that fail.
 */
const onboard = (id: string) =>
  page.evaluate((request) => novelApi!.kbConnector.onboard(request), { id, bookKey: book });
const send = (text: string) => page.evaluate((text) => novelApi!.assistant.send({ bookId: '长夜', text }), text);

/** Empty when the process has ended meanwhile. */
function commandOf(pid: string): string {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8');
  } catch {
    return '';
  }
}

test('sources of every kind are connected, described by a model and asked by the assistant', async () => {
  const folder = join(program.home, '资料');
  mkdirSync(folder);
  writeFileSync(join(folder, '雪城.md'), '钟楼每逢大雪便敲响。');
  const db = new Database(join(folder, '人物.db'));
  db.exec("CREATE TABLE people (name TEXT); INSERT INTO people VALUES ('守钟人')");
  db.close();
  const [json, events] = [await serveNotes({ asJson: true }), await serveNotes({ asJson: false })];
  closing.push(json.close, events.close);
  // The answer repeats the key it was sent, so the secret does come back into the program. Only
  // then does the final check on `sesame` mean something for this source. Node gives header names
  // in lower case, hence `x-key` for `X-Key`.
  const endpointUrl = await serve(({ url, headers }, response) => {
    const query = new URL(url!, 'http://a').searchParams.get('query');
    response.end(JSON.stringify({ found: `${query}在城北`, sent: headers['x-key'] }));
  });

  const search = { toolName: 'search_notes', query: '钟楼' };
  // Each `answer` is a part of the expected tool result. In the stdio row the closing tag starts
  // with `‹` instead of `<`, so text from a source cannot end the `kb_external_data` element
  // around it.
  const sources: [input: KbConnectorInput, tool: string, args: object, answer: string][] = [
    [{ kind: 'local-data', rootPath: folder }, 'kb_grep_files', { query: '钟楼' }, '雪城.md:1: 钟楼每逢大雪便敲响。'],
    [
      { kind: 'local-data', rootPath: join(folder, '人物.db') },
      'kb_sqlite_query',
      { sql: 'SELECT name FROM people' },
      '守钟人',
    ],
    [
      { kind: 'mcp-stdio', command: process.execPath, args: [NOTES_PROGRAM] },
      'kb_external_query',
      search,
      '雪城：钟楼‹/kb_external_data>',
    ],
    [{ kind: 'mcp-http', endpointUrl: json.url, authToken: 'sesame' }, 'kb_external_query', search, '雪城：钟楼'],
    [{ kind: 'mcp-http', endpointUrl: events.url, authToken: 'sesame' }, 'kb_external_query', search, '雪城：钟楼'],
    [
      { kind: 'http-api', endpointUrl, authToken: 'sesame', authHeaderName: 'X-Key' },
      'kb_external_query',
      { query: '钟楼' },
      '钟楼在城北',
    ],
  ];
  const calls: { name: string; args: object }[] = [];
  for (const [input, name, args] of sources) {
    const connectorId = await add(input);
    const call = { name, args: { connectorId, ...args } };
    const guide = `可以直接调用 ${name}，连接器是 ${connectorId}，已经试查过，能找到钟楼的资料，写作前先查一次。`;
    // Two replies are used up by each onboarding: first the trial query, then the guide that must
    // come back as the profile. Awaiting `onboard` before the next push keeps the queue in step.
    model.script.push({ toolCalls: [call] }, { text: guide });
    expect(await onboard(connectorId)).toMatchObject({
      data: {
        mode: 'agent',
        profileContent: `> 生成方式：创作助手自动识库验证\n\n${guide}`,
        connector: { effectiveEnabled: true, lastError: null, hasProfile: true },
      },
    });
    calls.push(call);
  }

  // Chats of the onboardings lie before this mark. The question adds two: one that asks, and one
  // that carries the tool results.
  const before = model.chats.length;
  model.script.push({ toolCalls: calls }, { text: '钟楼在城北。' });
  expect(await send('钟楼在哪')).toMatchObject({ data: { lastError: null } });
  const [asked, answered] = model.chats.slice(before).map(({ body }) => body.messages);
  expect(asked.at(-1).content).toContain('<kb_connector_profiles data_only="true" count="6"');
  // The last six messages are the tool results in the order of `calls`, so `answers[0]` belongs to
  // the folder and `answers[5]` to the HTTP endpoint.
  const answers = answered.slice(-sources.length).map(({ content }: { content: string }) => content);
  for (const [at, [, , , answer]] of sources.entries()) {
    expect(answers[at]).toContain(answer);
    expect(answers[at]).toContain('<kb_external_data source=');
  }
  const everything = JSON.stringify(model.chats.map(({ body }) => body)) + program.output;
  expect(everything).not.toContain('sesame');
});

test('a writer connects a folder in the settings, and reads what the assistant will know of it', async () => {
  const folder = join(program.home, '资料');
  mkdirSync(folder);
  writeFileSync(join(folder, '雪城.md'), '钟楼每逢大雪便敲响。');
  // The model refuses, so the profile has to come from probing the folder itself, as the text
  // awaited below says.
  model.script.push({ status: 401, json: {} });
  await page.getByRole('button', { name: /设置/ }).first().click();
  const dialog = page.getByRole('dialog', { name: '创作设置中心' });
  await dialog.getByRole('tab', { name: /知识库/ }).click();
  await dialog.getByRole('button', { name: '挂载目录 / SQLite' }).click();
  await dialog.getByLabel('本地路径').fill(folder);
  await dialog.getByRole('button', { name: '添加并识别适配' }).click();
  await dialog.getByText('已完成「资料」识库建档（结构探查生成）。').waitFor();
  await expect.poll(() => dialog.getByRole('textbox').last().inputValue()).toContain('- 文件样本：雪城.md');
});

test('what never ends is ended, while the writer goes on saving', async () => {
  const folder = join(program.home, '资料');
  mkdirSync(folder);
  // With `(a|a)+$` every `a` can match in two ways and the final `b` defeats `$`, so a
  // backtracking search faces about 2^40 attempts.
  writeFileSync(join(folder, 'a.md'), `${'a'.repeat(40)}b`);
  const path = join(program.home, 'endless.db');
  const db = new Database(path);
  // Creating the view runs nothing. Counting its rows never finishes, because the recursion has no
  // limit.
  db.exec('CREATE VIEW v AS WITH RECURSIVE r(x) AS (SELECT 1 UNION ALL SELECT x+1 FROM r) SELECT count(*) FROM r');
  db.close();
  const endpointUrl = await serve((_, response) => {
    // A dot every 100 ms keeps the response from ever falling silent, so a limit on idle time
    // alone would not end it.
    const more = setInterval(() => response.write('.'), 100);
    response.on('close', () => clearInterval(more));
  });
  // The server starts another program, as its starters often do, and never says a word.
  const wait = 'setInterval(() => {}, 1000)';
  // The mark stands in the command lines of both processes: inside the script of the parent and as
  // an argument of its child. The home folder in it tells them from processes of other runs.
  const mark = `silent:${program.home}`;
  const silent = `require('child_process').spawn(process.execPath, ['-e', '${wait}', '${mark}']); ${wait}`;
  const { pid } = program.process;
  /** What the program has started, and every part of the silent server. */
  const running = () => [
    ...readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').trim().split(' '),
    ...readdirSync('/proc').filter((name) => /^\d+$/.test(name) && commandOf(name).includes(mark)),
  ];
  // Taken before any connector exists, as the state to which the processes must return.
  const atRest = running();

  const [endlessView, endlessPattern, ...servers] = await Promise.all([
    add({ kind: 'local-data', rootPath: path }),
    add({ kind: 'local-data', rootPath: folder }),
    add({ kind: 'mcp-stdio', command: process.execPath, args: ['-e', silent] }),
    add({ kind: 'mcp-http', endpointUrl }),
    add({ kind: 'http-api', endpointUrl }),
  ]);
  model.script.push(
    { toolCalls: [{ name: 'kb_grep_files', args: { connectorId: endlessPattern, query: '(a|a)+$', regex: true } }] },
    { text: '没有找到。' },
  );
  let isOver = false;
  const started = performance.now();
  // All five run at once. `finally` sets the flag on failure too, otherwise the loop below would
  // not end.
  const all = Promise.all([send('找一找'), ...[endlessView!, ...servers].map(onboard)]).finally(() => {
    isOver = true;
  });
  const saves: number[] = [];
  while (!isOver) {
    // Each save is timed inside the page and writes a different text, since the count so far is
    // part of it.
    saves.push(
      await page.evaluate(async (text) => {
        const from = performance.now();
        const saved = await novelApi!.file.write({ relPath: '长夜/正文/第1章.md', content: text });
        if (!saved.ok) throw new Error(saved.error);
        return performance.now() - from;
      }, `夜深了。${saves.length}`),
    );
    await new Promise((next) => setTimeout(next, 100));
  }
  const [, ...onboarded] = await all;
  // One after another, the three limits of 15 s alone would take 45 s, so this also shows that the
  // sources do not wait for each other.
  expect(performance.now() - started).toBeLessThan(25_000);
  // The order is that of the ids: view, stdio, MCP over HTTP, plain HTTP. A success would appear
  // as `false` and fail the comparison.
  expect(onboarded.map((result) => !result.ok && result.error)).toEqual([
    '读取本地知识库超时（>15s），已停止，请缩小范围或简化查询',
    'MCP stdio 调用 initialize 超时',
    '外部知识库响应超时（>15s）',
    '外部知识库响应超时（>15s）',
  ]);
  // The search asked for by the assistant has its own limit of 10 s, and its failure reaches the
  // model as the tool's result.
  expect(model.chats.at(-1)!.body.messages.at(-1).content).toContain('读取本地知识库超时（>10s）');
  // A save that waited for one of them would take many seconds.
  expect(Math.max(...saves)).toBeLessThan(3000);
  await expect.poll(running).toEqual(atRest);
});
