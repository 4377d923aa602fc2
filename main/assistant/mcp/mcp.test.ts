/*
 * Runs a book's MCP server on the loopback address and calls it both through the SDK client and
 * with bare HTTP requests. Before each test a temporary book, a ledger, an entry with a running
 * turn and a server are made anew and kept in the variables that the tests share. A test then
 * takes a token from one of the two grant functions, sends calls with it, and compares the answers
 * with the book's files, the ledger and the steps shown to the writer. The context builder, ledger
 * and book adapter are the real ones, while the services behind them are small stubs.
 */
import { randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { join } from 'node:path';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { beforeEach, describe, expect, onTestFinished, test } from 'vitest';
import type { AssistantEvent } from '#shared/records/assistant';
import { temporaryFolder } from '../../../tests/temporary-folder';
import { VaultBookAdapter } from '../../book';
import { CheckpointLedger } from '../checkpoints';
import type { BookEntry } from '../entry';
import { beginTurn } from '../entry-state';
import type { AssistantServices } from '../given';
import {
  buildEntryToolExecutionContext,
  type CreateToolContext,
  ensureEntryMcpServer,
  grantForAgent,
  grantForTurn,
} from '.';
import type { McpHttpServer } from './server';

let entry: BookEntry;
let events: AssistantEvent[];
let url: string;
let server: McpHttpServer;
/**
 * A file under 正文 counts as a chapter, so writing it needs `writeManuscript`. A path such as
 * 设定/a.md does not.
 */
const CHAPTER = '正文/第1章.md';

beforeEach(async () => {
  const home = temporaryFolder();
  mkdirSync(join(home, '书', '正文'), { recursive: true });
  writeFileSync(join(home, '书', CHAPTER), '旧');
  const adapter = new VaultBookAdapter(join(home, '书'));
  // Only what these tests reach is given. The thread has no messages, so `isNamed` finds no
  // mentioned path.
  const store = {
    sessionDir: home,
    getActiveThread: () => ({ id: 't1', messages: [] }),
    markFileChangesUndone: () => {},
  } as unknown as BookEntry['store'];
  const ledger = new CheckpointLedger({
    checkpointsDir: join(home, 'ledger'),
    bookRoot: adapter.bookRoot,
    integrityKey: randomBytes(32),
    store,
  });
  entry = {
    adapter,
    store,
    ledger,
    bookKey: adapter.bookRoot,
    mcpServer: null,
  } as unknown as BookEntry;
  // The server keeps the emit function of its first call, which pushes into whatever array
  // `events` holds at that moment.
  events = [];
  startTurn();
  ({ url, server } = await ensureEntryMcpServer(entry, (event) => events.push(event)));
  // Closing also revokes the grants and drops open connections, so a test that fails halfway
  // leaves no port open.
  onTestFinished(() => server.close());
});

function startTurn(allowManuscriptWrite = true): void {
  // The rights are a new object each time. A context compares them by identity, so calling this
  // again ends every context of the earlier turn, even though the values are equal.
  beginTurn(entry, 'r1', {}).rights = { writeManuscript: allowManuscriptWrite, skillIds: ['a'] };
}

const services = {
  settings: { load: () => ({ webSearchEnabled: false }) },
  timeMachine: { recordSnapshot: () => ({ id: 's1' }) },
  skills: { readEnabledSkillFile: (ids: string[], skillId: string) => ({ skillId, ids }) },
} as unknown as AssistantServices;

/**
 * Passes the limits on, since `grantForAgent` relies on them to forbid chapters while
 * `grantForTurn` gives none.
 */
const createToolContext: CreateToolContext = (of, limits) =>
  buildEntryToolExecutionContext({
    entry: of,
    services,
    limits,
    recordWriteCheckpoint: (_, ...write) => entry.ledger.recordCheckpoint(...write),
  });

/**
 * The context is built here, once, and stays tied to the turn that runs at this moment.
 */
const grant = () => grantForTurn(server, entry, createToolContext);

async function connect(token: string): Promise<Client> {
  const client = new Client({ name: 'agent', version: '1' });
  // The server keeps no login between requests, so the token must go with each of them.
  const headers = { Authorization: `Bearer ${token}` };
  await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }));
  onTestFinished(() => client.close());
  return client;
}

/**
 * Holds for failures too, since a failed tool also answers with one text. On success the text is
 * JSON, which a warning line may follow.
 */
const answerOf = (result: unknown) => (result as { content: { text: string }[] }).content[0]!.text;

test('an agent finds the tools, uses them, and the writer sees which', async () => {
  const client = await connect(grant().token);
  const { tools } = await client.listTools();
  // The hint is read from `annotations`, where the server copies it. Of the 32 tools 23 only read,
  // so the other nine count as changes and are checked for repeats.
  expect(tools.filter(({ annotations }) => annotations?.readOnlyHint)).toHaveLength(23);
  expect(tools).toHaveLength(32);
  const read = (path: string) => client.callTool({ name: 'book_read_file', arguments: { path } });
  expect(JSON.parse(answerOf(await read(CHAPTER)))).toMatchObject({ content: '旧' });
  const written = await client.callTool({ name: 'book_write_file', arguments: { path: CHAPTER, content: '新' } });
  const { changeId } = JSON.parse(answerOf(written));
  // The id in the tool's answer must be one the ledger knows, or the writer could not take the
  // change back.
  entry.ledger.undoCheckpoint(changeId, false, entry.adapter!);
  expect(readFileSync(join(entry.adapter!.bookRoot, CHAPTER), 'utf8')).toBe('旧');
  // The answer for the agent has the error code in front. The step for the writer, checked below,
  // has the message alone.
  expect(await read('设定/无.md')).toMatchObject({
    isError: true,
    content: [
      { type: 'text', text: '[FILE_NOT_FOUND] 找不到指定文件: 设定/无.md。请用 book_list_files 查看有哪些文件' },
    ],
  });
  // Three calls, each shown once when it starts and once when it ends. Listing the tools shows
  // nothing.
  expect(events.length).toBe(6);
  expect(events.at(-1)).toMatchObject({
    type: 'tool_step',
    activity: '读取作品文件',
    steps: [
      { tool: 'book_read_file', status: 'done' },
      { tool: 'book_write_file', label: '写入正文章节', targetPath: CHAPTER, status: 'done' },
      {
        tool: 'book_read_file',
        status: 'error',
        detail: '找不到指定文件: 设定/无.md。请用 book_list_files 查看有哪些文件',
      },
    ],
  });
  // As Claude Code sends lists.
  const made = await client.callTool({ name: 'card_create', arguments: { title: '灯', tags: '["雨夜"]' } });
  // The list came as a string. `givenArguments` gets the tool's schema and makes it a list before
  // the tool runs.
  expect(JSON.parse(answerOf(made)).card.tags).toEqual(['雨夜']);
  const misnamed = { title: '灯', body: '三次', wait_for_previous: true };
  // The card is still made. Both extra arguments are unknown to the tool, but booleans are not
  // reported, so `body` must be the last name in the warning.
  expect(answerOf(await client.callTool({ name: 'card_create', arguments: misnamed }))).toMatch(/没有写入：body$/);
});

test('an agent makes the same change twice only when the writer has asked again', async () => {
  const { token } = grantForAgent(server, entry, createToolContext);
  const client = await connect(token);
  const add = (title: string) => client.callTool({ name: 'card_create', arguments: { title } });
  // The first 灯 is remembered before its tool runs, so the second is refused even though they were
  // sent together. An empty title fails, and a failure forgets the remembered change, so the
  // second empty title is tried again. That leaves one refusal, not two.
  const answers = await Promise.all([add('灯'), add('灯'), add(''), add('')]);
  expect(answers.map(answerOf).filter((text) => text.includes('没有再执行'))).toHaveLength(1);
  await add('船');
  // Runs, because only the very last change is remembered and that is now 船.
  await add('灯');
  startTurn();
  // The remembered change contains `begunAt`. Both turns may begin in the same millisecond, and
  // then the next 灯 would pass for a repeat. The agent's grant builds its context for each call,
  // so it sees the new value.
  entry.turn!.begunAt += 1;
  await add('灯');
  // The newest card comes first: 灯 of the second turn, 灯 after 船, 船, and the one 灯 left of the
  // first pair.
  expect(entry.adapter!.readCards().cards.map(({ title }) => title)).toEqual(['灯', '灯', '船', '灯']);
});

test('two calls of one tool at once keep their own results', async () => {
  // Must come before `grant()`. The setting is asked at each call, but `webSearch` is taken over
  // when the context is built.
  services.settings.load = () => ({ webSearchEnabled: true }) as never;
  // Replaced by the resolver of the slow search once that search has begun.
  let answer = (_: object) => {};
  services.webSearch = {
    search: (query) =>
      query === '慢' ? new Promise((resolve) => (answer = resolve)) : Promise.reject(new Error('无法连接')),
  };
  const client = await connect(grant().token);
  const search = (query: string) => client.callTool({ name: 'web_search', arguments: { query } });
  const slow = search('慢');
  // Waits until the slow call has its step, so that it surely stands at index 0 and the quick one
  // at index 1.
  await expect.poll(() => entry.turn!.toolSteps.length).toBe(1);
  expect(await search('快')).toMatchObject({ isError: true });
  // Each call writes its end to the index it got at its start. Were the last step changed instead,
  // the order of ending would mix them up.
  expect(entry.turn!.toolSteps).toMatchObject([{ status: 'running' }, { status: 'error', detail: '无法连接' }]);
  answer({ results: [] });
  await slow;
  expect(entry.turn!.toolSteps).toMatchObject([{ status: 'done' }, { status: 'error' }]);
});

describe('a token', () => {
  const call = (name: string, args: object) => ({
    jsonrpc: '2.0',
    id: 1,
    method: 'tools/call',
    params: { name, arguments: args },
  });
  // Uses bare requests, so that the status and the exact text can be compared.
  const post = async (token: string, body: object) => {
    const headers = { Authorization: `Bearer ${token}` };
    const response = await fetch(url, { method: 'POST', headers, body: JSON.stringify(body) });
    return { status: response.status, text: await response.text() };
  };

  test('of a turn ends with it', async () => {
    const { token, revoke } = grant();
    expect(await post(token, { id: 1, method: 'ping' })).toEqual({
      status: 200,
      text: '{"jsonrpc":"2.0","id":1,"result":{}}',
    });
    // The token still opens the server, but its context belongs to the former turn. The refusal is
    // therefore the tool's own, and only `revoke` turns it into a 401.
    startTurn();
    const write = call('book_write_file', { path: CHAPTER, content: '新' });
    expect((await post(token, write)).text).toContain('[FORBIDDEN_MANUSCRIPT_WRITE] 当前没有活跃的创作助手回合');
    revoke();
    expect(await post(token, write)).toEqual({ status: 401, text: '{"error":"Unauthorized"}' });
  });

  // The token is looked up when the headers arrive, before the body is complete. Removing the
  // grant from the map cannot stop such a request, so the server asks `revoked` again after
  // reading.
  test('ends also while its request is still being read', async () => {
    const { token, revoke } = grant();
    const sent = request(url, { method: 'POST', headers: { Authorization: `Bearer ${token}` } });
    const answered = new Promise<number | undefined>((resolve) =>
      sent.on('response', ({ statusCode }) => resolve(statusCode)),
    );
    await new Promise((resolve) => sent.write('{"id":1,', resolve));
    // A full round trip on another request gives the server time to take up the first one before
    // the token is revoked.
    await post(token, { id: 1, method: 'ping' });
    revoke();
    sent.end('"method":"ping"}');
    expect(await answered).toBe(401);
  });

  test('of an agent that stays only reads the book between turns, and never writes chapters', async () => {
    const { token, revoke } = grantForAgent(server, entry, createToolContext);
    const write = call('book_write_file', { path: CHAPTER, content: '新' });
    // The running turn allows chapters, so this refusal comes from the limits of the agent's
    // grant.
    expect((await post(token, write)).text).toContain('FORBIDDEN_MANUSCRIPT_WRITE');
    expect((await post(token, call('skill_read', { skillId: 'a' }))).text).toContain('ids');
    // The same token now works without a turn, because its context is built anew for each call.
    entry.turn = null;
    expect((await post(token, call('book_read_file', { path: CHAPTER }))).text).toContain('旧');
    expect((await post(token, call('skill_read', { skillId: 'a' }))).text).toContain('禁止读取技能文件');
    // Between turns each of these changes is refused, also for a file that is no chapter.
    for (const [tool, args] of [
      ['book_write_file', { path: '设定/a.md', content: '新' }],
      ['memory_write', { text: '新' }],
      ['log_append', { title: '新' }],
      ['card_create', { title: '新' }],
      ['board_patch', { ops: [] }],
    ] as const) {
      expect((await post(token, call(tool, args))).text).toContain('[NO_ACTIVE_TURN]');
    }
    expect(entry.ledger.getCheckpoints()).toEqual([]);
    revoke();
    expect((await post(token, write)).status).toBe(401);
  });

  // Each row gives the request, the status and a part of the answer. `TOKEN` stands for the token
  // made in the test. The limit is 512 × 1024 = 524288 bytes: a ping padded with spaces to that
  // size is still valid JSON, and one byte more fails. The body of twenty million bytes must also
  // get its 400 and not a broken connection. `constructor` finds no method because the results are
  // in a Map.
  test.each<[string, RequestInit & { body?: string }, number, string]>([
    ['in lower case', { headers: { Authorization: 'bearer TOKEN' } }, 401, 'Unauthorized'],
    ['with GET', { method: 'GET' }, 405, 'Method Not Allowed'],
    ['from a web page', { headers: { Authorization: 'Bearer TOKEN', Origin: 'http://a.cn' } }, 403, 'Forbidden'],
    ['without an id', { body: JSON.stringify({ ...call('memory_write', { text: 'x' }), id: undefined }) }, 202, ''],
    ['with a broken body', { body: '{' }, 400, '-32603'],
    ['with an unknown method', { body: '{"id":1,"method":"constructor"}' }, 200, 'Unsupported MCP method: constructor'],
    ['with an unknown tool', { body: JSON.stringify(call('x', {})) }, 200, '未知工具: x'],
    ['with as much as fits', { body: '{"id":1,"method":"ping"}'.padEnd(524_288) }, 200, 'result'],
    ['with too much', { body: ' '.repeat(524_289) }, 400, 'MCP 请求体超过大小限制'],
    ['with far too much', { body: ' '.repeat(20_000_000) }, 400, 'MCP 请求体超过大小限制'],
  ])('%s', async (_, { headers = { Authorization: 'Bearer TOKEN' }, ...init }, status, text) => {
    const { token } = grant();
    const shown = Object.fromEntries(
      Object.entries(headers).map(([name, value]) => [name, value.replace('TOKEN', token)]),
    );
    // `init` comes last, so that a row can replace the method.
    const response = await fetch(url, { method: 'POST', headers: shown, ...init });
    expect([response.status, await response.text()]).toEqual([status, expect.stringContaining(text)]);
    // Matters most for the call without an id: it gets its 202, but its tool must not run.
    expect(entry.ledger.getCheckpoints()).toEqual([]);
  });

  test('is not even looked at for a name that another page gave this computer', async () => {
    const { token } = grant();
    const headers = { Authorization: `Bearer ${token}`, Host: 'a.cn' };
    const status = await new Promise((resolve) =>
      request(url, { method: 'POST', headers }, ({ statusCode }) => resolve(statusCode)).end(
        '{"id":1,"method":"ping"}',
      ),
    );
    expect(status).toBe(403);
  });
});

test('a book has one server, which can start again after its end', async () => {
  const emit = () => {};
  // Neither a second server nor a second start: the entry keeps the one, and the server keeps the
  // promise of its address.
  expect((await ensureEntryMcpServer(entry, emit)).url).toBe(url);
  const { token } = grant();
  await server.close();
  // The port is chosen by the system at each start, so the address has to be taken again.
  const again = await ensureEntryMcpServer(entry, emit);
  const headers = { Authorization: `Bearer ${token}` };
  // Closing dropped the grants, and starting again does not bring them back.
  expect((await fetch(again.url, { method: 'POST', headers })).status).toBe(401);
});
