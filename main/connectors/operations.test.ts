/*
 * Tests the connector channels the way windows use them: requests pass through a scripted host,
 * and the stored files lie in a temporary home where the tests read or damage them. One helper
 * returns the bare answer, refusals included; a second builds on it, unwraps the data and throws
 * on a refusal; a third adds a connector through that. Everything is set up anew before each test,
 * with a main window and a second one that belongs to a single book. Some tests go past the
 * channels and call the connector service directly.
 */
import { mkdirSync, readdirSync, readFileSync, rmdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import type { ScriptedHost, ScriptedWindow } from '../../host/scripted';
import type { KbConnectorInput, KbConnectorOverview, KbConnectorStatus } from '../../shared/records/connectors';
import { scriptedGround } from '../../tests/scripted-ground';
import { temporaryFolder } from '../../tests/temporary-folder';
import { type SecretVault, startModels } from '../models';
import { startConnectors } from './start';

let home: string;
let book: string;
let host: ScriptedHost;
let main: ScriptedWindow;
/** Shows the board of the book. */
let board: ScriptedWindow;
let vault: SecretVault;
let area: ReturnType<typeof startConnectors>;
const configChanged = vi.fn();
/**
 * Fails on purpose: a test that came to need the tools of a model would show it.
 */
const loadTools = () => Promise.reject(new Error('no model here'));
/**
 * A function, since the home folder is a new one for each test.
 */
const file = () => join(home, '.data/knowledge-base/connectors.json');

/**
 * Resolves for a refusal too, with ok false and mostly a code or message. Use it where the refusal
 * itself is tested.
 */
const ask = (channel: string, sent?: unknown, window = main) =>
  host.request(window, `kbConnector:${channel}`, sent) as Promise<{ ok: boolean; code?: string; error?: string }>;
/**
 * Turns a refusal into an error with its message, so that it can be expected with rejects.toThrow.
 */
const data = async <T>(channel: string, sent?: unknown) => {
  const answer = (await ask(channel, sent)) as { data?: T; error?: string };
  if (!answer.data) throw new Error(answer.error);
  return answer.data;
};
/**
 * The defaults make a valid connector. A case overrides just what it is about, and the web address
 * is sent along even for other kinds.
 */
const add = async (input: Partial<KbConnectorInput>) =>
  (await data<{ connector: KbConnectorStatus }>('add', { kind: 'http-api', endpointUrl: 'https://a.test/', ...input }))
    .connector;

beforeEach(() => {
  home = temporaryFolder();
  const library = join(home, '书库');
  book = join(library, '甲');
  for (const folder of ['甲', '乙']) mkdirSync(join(library, folder, '正文'), { recursive: true });
  const ground = scriptedGround(join(home, '.data'), () => library);
  ground.settings.recordRecentWorkspace({ path: library, name: '书库', mode: 'vault' });
  ({ host, main } = ground);
  ground.windows.openBoardPopoutWindow({ workspaceRoot: library, bookId: '甲', bookRoot: book });
  // The board is the window opened last, so it has to be picked up before anything else opens one.
  board = host.opened.at(-1)!;
  // The mock outlives the single test; without the reset, calls from an earlier test would be
  // counted.
  configChanged.mockReset();
  const models = startModels(ground);
  ({ vault } = models);
  area = startConnectors({ ...ground, configChanged }, { ...models, loadTools });
});

test('a connector is added for one book, whose other windows see it without what was chosen elsewhere', async () => {
  // The scripted answer to the dialog that the next request opens.
  host.answers.push(join(home, '书库'));
  expect(await data('pickLocalPath', {})).toEqual({
    canceled: false,
    path: join(home, '书库'),
    rootType: 'directory',
  });
  const given = { kind: 'local-data', rootPath: join(home, '书库'), authToken: 'no use' } as const;
  const added = await add({ ...given, enableForBook: true, enabledByDefault: true, bookKey: book });
  // Enabling for the book wins over the default that was asked for as well: it comes back as
  // false, yet the connector is on for this book. The token is dropped, as a folder has no use for
  // one.
  expect(added).toMatchObject({ name: '书库', enabledByDefault: false, effectiveEnabled: true, hasProfile: false });
  expect(added).not.toHaveProperty('hasAuthToken');
  expect(added.id).toMatch(/^kbc_[\da-f]{12}$/);
  expect(configChanged).toHaveBeenCalledOnce();

  // The board names no book and gets its own. The choices made for books are blanked, so it does
  // not learn of others.
  const seen = (await ask('getOverview', undefined, board)) as { data?: KbConnectorOverview };
  expect(seen).toMatchObject({ data: { activeConnectorCount: 1, connectors: [{ id: added.id, bookScopes: {} }] } });
  expect(await data('getOverview', join(home, '书库/乙'))).toMatchObject({ activeConnectorCount: 0 });
  // The main window may ask about another book, as above; the board is held to its own.
  expect(await ask('getOverview', join(home, '书库/乙'), board)).toMatchObject({ code: 'PATH_TRAVERSAL' });
  for (const channel of ['add', 'update', 'remove', 'updateScope', 'saveProfile', 'onboard', 'pickLocalPath']) {
    expect(await ask(channel, { id: added.id }, board)).toMatchObject({ code: 'FORBIDDEN_WINDOW' });
  }

  const scope = { id: added.id, bookKey: book };
  // A value that is neither a boolean nor null leaves the choice as it was, while the name sent
  // with it is trimmed and stored.
  await data('updateScope', { ...scope, bookEnabled: 'yes', name: ' 新名 ' });
  expect(await data('getOverview', book)).toMatchObject({ activeConnectorCount: 1, connectors: [{ name: '新名' }] });
  // Null withdraws the choice for the book. The default applies again, and that is off.
  expect(await data('updateScope', { ...scope, bookEnabled: null })).toMatchObject({ activeConnectorCount: 0 });
  expect(await data('remove', scope)).toEqual({ connectors: [], activeConnectorCount: 0 });
});

// The name comes from the package where one is started, without its scope and past flags and the
// cmd wrapper. Otherwise it is the program's own name, without its folder.
test.each([
  ['npx', ['-y', '@maker/notes', '/旧稿'], 'notes'],
  ['cmd', ['/c', 'npx', '-y', 'notes'], 'notes'],
  ['/usr/bin/node', ['server.js'], 'node'],
])('a server that is started by %s %j gets a name by which it is known', async (command, args, name) => {
  expect(await add({ kind: 'mcp-stdio', command, args })).toMatchObject({ name });
});

test('a token stays in the vault, and is forgotten when the connector turns to another server or header', async () => {
  // The colon makes the encoded form, se%3Acret, differ from the plain one, so the guide below can
  // test both.
  const token = 'Bearer se:cret';
  const { id } = await add({ endpointUrl: 'https://a.test/find', authToken: token });
  // The cases build on one another: each starts from what the one before left. Another path on the
  // same host keeps the token, another host or header drops it, unless a new token comes with the
  // change.
  const cases: [change: object, hasAuthToken: boolean][] = [
    [{ endpointUrl: 'https://a.test/other' }, true],
    [{ authHeaderName: 'authorization' }, true],
    [{ authHeaderName: 'X-Key' }, false],
    [{ authToken: token }, true],
    [{ endpointUrl: 'https://b.test/' }, false],
    [{ endpointUrl: 'https://c.test/', authToken: token }, true],
    [{ clearAuthToken: true }, false],
  ];
  for (const [change, hasAuthToken] of cases) {
    expect(await data('update', { id, ...change }), JSON.stringify(change)).toMatchObject({
      connector: { hasAuthToken },
    });
  }
  await data('update', { id, authToken: token });
  expect(readFileSync(file(), 'utf8')).not.toContain('se:cret');

  // Line ends are unified, blank lines around the text go, and the token is blotted out in both
  // spellings, even though the guide leaves out the word Bearer.
  const content = `\r\n# 指南\r\n令牌 se:cret，又写作 ${encodeURIComponent('se:cret')}\r\n\r\n`;
  const stored = '# 指南\n令牌 [REDACTED]，又写作 [REDACTED]';
  expect(await data('saveProfile', { id, content })).toMatchObject({ content: stored });
  expect(readFileSync(join(home, `.data/kb-profiles/${id}.md`), 'utf8')).toBe(`${stored}\n`);
  expect(await data('readProfile', { id })).toEqual({ id, content: `${stored}\n` });

  // Removing the connector has to take its token and its guide along, or both would stay behind
  // without an owner.
  await data('remove', { id });
  expect(vault.listKeys()).toEqual([]);
  expect(readdirSync(join(home, '.data/kb-profiles'))).toEqual([]);
});

test('a folder is described and removed without opening the vault, which may ask for a password', async () => {
  const unlock = vi.spyOn(vault, 'unlock');
  const { id } = await add({ kind: 'local-data', rootPath: book });
  await data('saveProfile', { id, content: '指南' });
  // Null is known from the kind alone, so the vault need not be opened to find out.
  expect(await area.connectors.getAuthToken(id)).toBeNull();
  await data('remove', { id });
  expect(unlock).not.toHaveBeenCalled();
});

test('what cannot work is refused before anything is stored', async () => {
  // A line break in a token or a colon in a header name would alter the headers of the request.
  // The other cases name something that is missing, too long or of an unknown kind.
  const cases: [input: object, error: string][] = [
    [{ kind: 'ftp' }, '不支持的连接器类型: ftp'],
    [{ authToken: 'a\r\nHost: b' }, 'Token 格式无效'],
    [{ authHeaderName: 'A: b' }, '鉴权请求头名称不合法'],
    [{ queryParamName: 'q'.repeat(65) }, '查询参数名无效'],
    [{ kind: 'mcp-stdio', command: ' ' }, '请填写 MCP stdio 启动命令'],
    [{ kind: 'mcp-stdio', command: 'a', cwd: '/no/such' }, 'MCP stdio 工作目录不存在: /no/such'],
    [{ kind: 'local-data', rootPath: '' }, '本地知识库路径无效'],
  ];
  for (const [input, error] of cases) await expect(add(input)).rejects.toThrow(error);
  // Both id and book are wrong; the error shows that the id is checked first.
  expect(await ask('remove', { id: 'a', bookKey: '/no/such' })).toMatchObject({
    error: '连接器 ID 格式无效（仅允许 4~64 位字母、数字、下划线或连字符）',
  });
  // An unusable method and a blank parameter name are replaced by the defaults rather than
  // refused. The single connector in the overview also proves that none of the refused ones was
  // stored.
  const { id } = await add({ method: 'post' as never, queryParamName: ' ' });
  expect(await data('getOverview')).toMatchObject({ connectors: [{ method: 'GET', queryParamName: 'query' }] });
  expect(await ask('saveProfile', { id, content: 1 })).toMatchObject({ error: '调用指南内容无效' });
  // 8000 characters are the most that a guide may have when it is saved by hand.
  expect(await ask('saveProfile', { id, content: '长'.repeat(8001) })).toMatchObject({ code: 'INVALID_ARGUMENT' });
  expect(await ask('saveProfile', { id, content: '长'.repeat(8000) })).toMatchObject({ ok: true });
  expect(await ask('saveProfile', { id: 'kbc_gone', content: '' })).toMatchObject({
    error: '知识库连接器已不存在，取消写入调用指南: kbc_gone',
  });
});

test('a list of connectors that cannot be read is never replaced by an empty one', async () => {
  const { id } = await add({});
  const whole = readFileSync(file(), 'utf8');
  // Without its last 20 characters the file is no longer valid JSON.
  const damaged = whole.slice(0, -20);
  writeFileSync(file(), damaged);
  expect(await data('getOverview')).toMatchObject({ connectors: [] });
  // Adding writes a new list over the damaged file, so the old content must have been copied aside
  // before.
  await add({ name: '新' });
  const folder = join(home, '.data/knowledge-base');
  const copy = readdirSync(folder).find((name) => name.includes('.bad-'))!;
  expect(readFileSync(join(folder, copy), 'utf8')).toBe(damaged);

  // Something that is there but cannot be read, whoever runs this test.
  rmSync(file());
  mkdirSync(file());
  // Unreadable is not the same as damaged: there is no content to copy, so adding fails instead of
  // starting a new list.
  await expect(add({})).rejects.toThrow('文件操作没有成功');
  rmdirSync(file());
  // With the file back the connector is there again, so the failure before left no empty list
  // behind in memory.
  writeFileSync(file(), whole);
  expect(await data('getOverview')).toMatchObject({ connectors: [{ id }] });
});

test('a guide is only written where no link leads elsewhere', async () => {
  const { id } = await add({});
  const folder = join(home, '.data/kb-profiles');
  const outside = join(home, 'outside.md');
  writeFileSync(outside, 'mine');
  mkdirSync(folder);
  // The link stands where the guide of this connector belongs. Reading gives an empty text,
  // writing is refused, and removing leaves the target untouched.
  symlinkSync(outside, join(folder, `${id}.md`));
  expect(await data('readProfile', { id })).toEqual({ id, content: '' });
  expect(await ask('saveProfile', { id, content: 'x' })).toMatchObject({ ok: false });
  await data('remove', { id });
  expect(readFileSync(outside, 'utf8')).toBe('mine');
});

test('results that took long are dropped when the connector has changed since', async () => {
  const { connectors } = area;
  const { id, updatedAt } = await add({});
  const probed = await connectors.updateProbeMetadata(id, { lastError: null }, { expectedUpdatedAt: updatedAt });
  // Has to be strictly greater: with an equal value the outdated write below could not be told
  // from a current one.
  expect(probed!.updatedAt > updatedAt).toBe(true);
  // The same outdated value ends in null here, but in an error when a guide is written.
  expect(await connectors.updateProbeMetadata(id, {}, { expectedUpdatedAt: updatedAt })).toBeNull();
  const late = connectors.writeProfile(id, 'x', { expectedUpdatedAt: updatedAt });
  await expect(late).rejects.toThrow('连接器配置已在探查期间被更新，已放弃写入过期的调用指南');
});

test('connectors follow the books that they are enabled for', async () => {
  const { connectors } = area;
  await add({ enableForBook: true, bookKey: book });
  const moved = join(home, '书库/丙');
  // Returns how many connectors were changed. After the move the old key is known to none, hence
  // the 0 below.
  expect(await connectors.moveBook(book, moved)).toBe(1);
  expect(await connectors.listConnectors(moved)).toMatchObject([{ currentBookOverride: true }]);
  expect(await connectors.moveBook(book)).toBe(0);
  // Without a new place the book's choice is dropped, and the connector falls back to being off.
  expect(await connectors.moveBook(moved)).toBe(1);
  expect(await connectors.listConnectors(moved)).toMatchObject([{ effectiveEnabled: false }]);
});

test('what an earlier version had on for all books is on for each of them', async () => {
  const stored = { kind: 'http-api', endpointUrl: 'https://a.test/', enabledByDefault: true };
  // The first is on by default but was switched off for one book, which must outweigh the default.
  // The second was never on.
  const connectors = [
    { ...stored, id: 'kbc_1', bookScopes: { [book]: false } },
    { ...stored, id: 'kbc_2', enabledByDefault: false },
  ];
  mkdirSync(dirname(file()), { recursive: true });
  writeFileSync(file(), JSON.stringify({ version: 1, connectors }));
  const isOn = async (bookKey: string | null) =>
    (await area.connectors.listConnectors(bookKey)).map(({ effectiveEnabled }) => effectiveEnabled);
  expect(await isOn(join(home, '书库/乙'))).toEqual([true, false]);
  expect(await isOn(book)).toEqual([false, false]);
  // Without a book nothing is on, not even what is on for each of them.
  expect(await isOn(null)).toEqual([false, false]);
});
