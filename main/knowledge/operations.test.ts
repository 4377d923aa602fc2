/*
 * Sends requests over the knowledge and reference channels and checks the answers, with a scripted
 * host in place of real windows and dialogs. Before each test the area is started over a small
 * vault in a temporary folder. Answers for dialogs are queued in `host.answers` before the request
 * that opens the dialog, and are taken in that order. Refusals come back as values with a code, so
 * the tests compare them and do not catch errors.
 */
import { mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { KbOverview } from '#shared/records/knowledge';
import type { ScriptedHost, ScriptedWindow } from '../../host/scripted';
import { scriptedGround } from '../../tests/scripted-ground';
import { temporaryFolder } from '../../tests/temporary-folder';
import type { AppSettingsStore } from '../settings';
import { startKnowledge } from './start';

let home: string;
let vault: string;
let host: ScriptedHost;
let main: ScriptedWindow;
let settings: AppSettingsStore;
/** Shows the board of 甲. */
let board: ScriptedWindow;
let area: ReturnType<typeof startKnowledge>;
const configChanged = vi.fn();

const done = (data: unknown) => expect.objectContaining({ ok: true, data });
const refused = (code: string) => expect.objectContaining({ ok: false, code });
/**
 * The default window is read at each call, so it is the one that `beforeEach` made for the running
 * test.
 */
const ask = (channel: string, sent?: unknown, window = main) => host.request(window, channel, sent);
function write(path: string, content = '') {
  mkdirSync(dirname(join(home, path)), { recursive: true });
  writeFileSync(join(home, path), content);
}

beforeEach(() => {
  home = temporaryFolder();
  vault = join(home, '书库');
  for (const book of ['甲', '乙']) write(`书库/${book}/正文/a.md`);
  // Has the same shape as the two books but lies outside the vault, so a request that names it as
  // a book must be refused.
  write('别处/正文/a.md');
  write('资料/雪城.md', '钟楼每逢大雪便敲响。');
  const ground = scriptedGround(join(home, '.data'), () => vault);
  ({ host, main, settings } = ground);
  ground.windows.openBoardPopoutWindow({ workspaceRoot: vault, bookId: '甲', bookRoot: join(vault, '甲') });
  // The window opened on the line before is the last in the list.
  board = host.opened.at(-1)!;
  configChanged.mockReset();
  area = startKnowledge({ ...ground, configChanged });
});
afterEach(() => area.stop?.());

test('the main window mounts a folder for a book, whose other windows then search it', async () => {
  const [book, other] = [join(vault, '甲'), join(vault, '乙')];
  expect(await ask('kb:getOverview', book)).toEqual(done(expect.objectContaining({ mounts: [], activeMountCount: 0 })));
  host.answers.push(join(home, '资料'));
  // Both switches are sent, yet the mount comes back with `enabledByDefault: false`: enabling for
  // one book takes precedence over enabling for all.
  const picked = await ask('kb:pickAndAddMount', { bookKey: book, enableForBook: true, enabledByDefault: true });
  expect(picked).toMatchObject({
    data: { canceled: false, mount: { docCount: 1, enabledByDefault: false }, overview: { activeMountCount: 1 } },
  });
  expect(main.sent.filter(({ channel }) => channel === 'kb:syncProgress').length).toBeGreaterThan(2);
  expect(configChanged).toHaveBeenCalled();

  const hits = { data: { hits: [{ title: '雪城', paragraphStart: 1 }] } };
  expect(await ask('kb:search', { query: '大雪', bookKey: book })).toMatchObject(hits);
  // The board sends no book and still gets the hit, because its own book 甲 is used.
  expect(await ask('kb:search', { query: '大雪' }, board)).toMatchObject(hits);
  // 乙 has no mount enabled, which is an ordinary answer with `available: false` and no refusal.
  expect(await ask('kb:search', { query: '大雪', bookKey: other })).toMatchObject({ data: { available: false } });
  expect(await ask('kb:search', { query: '长'.repeat(1001) })).toEqual(refused('INVALID_ARGUMENT'));
  // The main window may ask about 乙, as above, but a board is held to its own book.
  expect(await ask('kb:search', { query: '大雪', bookKey: other }, board)).toEqual(refused('PATH_TRAVERSAL'));
  expect(await ask('kb:search', { query: '大雪', bookKey: join(home, '别处') })).toEqual(refused('BOOK_NOT_FOUND'));

  const tree = (await ask('kb:listTree', {}, board)) as { data: { docs: { docId: string }[]; mounts: object[] } };
  expect(tree.data.mounts).toMatchObject([{ bookScopes: {}, currentBookOverride: true }]);
  const { docId } = tree.data.docs[0]!;
  expect(await ask('kb:readDoc', { docId }, board)).toMatchObject({ data: { content: '钟楼每逢大雪便敲响。' } });
  // The main window names no book here, and the mount is on for 甲 alone, so the same document that
  // the board could read is denied.
  expect(await ask('kb:readDoc', docId)).toEqual(refused('KB_SCOPE_DENIED'));
  // A start before the beginning is moved to the first paragraph: -3 gives ordinal 1.
  expect(await ask('kb:readRange', { docId, bookKey: book, startIdx: -3 })).toMatchObject({
    data: { startOrdinal: 1 },
  });

  const { id: mountId } = (picked as { data: { mount: { id: string } } }).data.mount;
  expect(await ask('kb:removeMount', { mountId }, board)).toEqual(refused('FORBIDDEN_WINDOW'));
  // `null` takes back the book's own choice. The mount's default then applies, which is off, so
  // the active count falls from 1 to 0.
  const off = { mountId, bookKey: book, bookEnabled: null };
  expect(await ask('kb:updateMountScope', off)).toMatchObject({ data: { activeMountCount: 0 } });
  expect(await ask('kb:removeMount', { mountId })).toMatchObject({ data: { mounts: [] } });
});

test('while a folder is read the first time, the writer sees that', async () => {
  // Twenty thousand lines keep the reading going long enough for an overview to be asked for in
  // the middle of it.
  write('资料/长篇.txt', '钟楼每逢大雪便敲响。\n'.repeat(20_000));
  host.answers.push(join(home, '资料'));
  const mounts = async () => ((await ask('kb:getOverview')) as { data: KbOverview }).data.mounts;
  // On a busy machine the thread that answers may take longer to start than the folder to be read.
  await ask('kb:listTree');
  // Not awaited yet, because the request is answered when the folder has been read, and the state
  // to be seen lies before that.
  const mounted = ask('kb:pickAndAddMount', {});
  // Fails while the mount is not listed or not yet syncing; `waitFor` then tries again every 5 ms.
  const isSeen = async () => expect(await mounts()).toMatchObject([{ syncing: true }]);
  await vi.waitFor(isSeen, { interval: 5, timeout: 10_000 });
  await mounted;
  expect(await mounts()).toMatchObject([{ syncing: false }]);
});

test('a dropped folder is mounted once the writer has seen where it lies', async () => {
  symlinkSync(join(home, '资料'), join(home, '链'));
  // One answer for each of the next two dialogs: 0 declines the link, 1 accepts the folder itself.
  host.answers.push(0, 1);
  expect(await ask('kb:pickAndAddMount', { rootPath: join(home, '链') })).toMatchObject({ data: { canceled: true } });
  // The question must name the folder that the link leads to, not the link, so that the writer
  // agrees to the real place.
  expect(host.asked[0]!.options).toMatchObject({
    detail: `实际目标目录（已解析符号链接/挂载点）：\n${home}/资料\n\n仅建立本地只读速查索引，绝不改动原目录内任何文件。`,
  });
  const dropped = await ask('kb:pickAndAddMount', { rootPath: join(home, '资料'), enabledByDefault: true });
  expect(dropped).toMatchObject({ data: { mount: { rootPath: join(home, '资料'), effectiveEnabled: true } } });
  expect(await ask('kb:pickAndAddMount', { rootPath: '/没有' })).toEqual(refused('DIR_NOT_FOUND'));
  expect(await ask('kb:pickAndAddMount', { rootPath: '/a/../b' })).toEqual(refused('PATH_TRAVERSAL'));
});

test('a folder that is added for all books as soon as the program has started stays on for later ones', async () => {
  host.answers.push(join(home, '资料'));
  await ask('kb:pickAndAddMount', { enabledByDefault: true });
  // Without waiting for this flag, the last check could run before the migration of scopes and
  // would not show that the mount survives it.
  await vi.waitFor(() => expect(settings.load().kbMountsScopeMigrated).toBe(true), 10_000);
  expect(await ask('kb:getOverview')).toMatchObject({ data: { mounts: [{ enabledByDefault: true }] } });
});

test('works are imported by the main window and searched by all', async () => {
  write('书.txt', '林舟推开门。');
  write('书.pdf');
  // The first answer is for the import dialog, the empty one for `reference:pickExternalDb`
  // further down. The refused requests between them must open no dialog, or they would use up the
  // empty answer.
  host.answers.push([join(home, '书.txt')], []);
  const imported = await ask('reference:importDialog');
  // `[{}]` matches a list with exactly one work, whatever its fields are.
  expect(imported).toMatchObject({ data: { canceled: false, imported: [{ title: '书' }], overview: { works: [{}] } } });
  expect(await ask('reference:search', { query: '推开' }, board)).toMatchObject({ data: { totalCount: 1 } });
  expect(await ask('reference:importFile', join(home, '书.txt'), board)).toEqual(refused('FORBIDDEN_WINDOW'));
  expect(await ask('reference:importFile', join(home, '书.pdf'))).toEqual(refused('INVALID_EXTENSION'));
  expect(await ask('reference:importFile', ' ')).toEqual(refused('INVALID_PATH'));
  expect(await ask('reference:setExternalDb', '/a.sqlite')).toEqual(refused('FORBIDDEN_DIRECT_PATH'));
  expect(await ask('reference:pickExternalDb')).toMatchObject({ data: { canceled: true } });
  write('空.txt');
  host.answers.push([join(home, '空.txt')]);
  expect(await ask('reference:importDialog')).toMatchObject({ error: expect.stringMatching(/^空.txt：TXT/) });
  const { workId } = (imported as { data: { imported: { workId: string }[] } }).data.imported[0]!;
  expect(await ask('reference:deleteWork', workId)).toMatchObject({ data: { works: [] } });
});

test('a damaged index costs one request, and the writer is told', async () => {
  // These bytes are no SQLite database. They can be written after the area has started because the
  // library's threads open a database when it is first needed.
  write('.data/knowledge-base/kb-index.sqlite', 'x'.repeat(5000));
  vi.spyOn(console, 'error').mockImplementation(() => {});
  host.answers.push(0);
  // The request that finds the damage still fails, but its error is passed on after the file has
  // been put aside. The next request therefore already meets an empty index.
  expect(await ask('kb:getOverview')).toEqual(refused('INDEX_DAMAGED'));
  expect(host.asked).toMatchObject([{ dialog: 'showMessage', options: { message: '知识库索引已损坏' } }]);
  expect(await ask('kb:getOverview')).toMatchObject({ data: { mounts: [] } });
  vi.restoreAllMocks();
});

test('requests that come while a damaged index is put aside find the new one', async () => {
  write('.data/knowledge-base/kb-index.sqlite', 'x'.repeat(5000));
  vi.spyOn(console, 'error').mockImplementation(() => {});
  host.answers.push(0);
  let isPutAside = false;
  const first = ask('kb:getOverview').finally(() => (isPutAside = true));
  const answers = [];
  // Sends another request every 2 ms until the first is answered, so that some arrive during the
  // repair. The pause also lets the first one proceed.
  for (; !isPutAside; await setTimeout(2)) answers.push(ask('kb:getOverview'));
  await Promise.all([first, ...answers]);
  // However many requests met the damaged file, it is reported once and put aside once; a second
  // repair would leave a second renamed file.
  expect(host.asked).toHaveLength(1);
  expect(readdirSync(join(home, '.data/knowledge-base')).filter((name) => /_\w{8}\.sqlite$/.test(name))).toHaveLength(
    1,
  );
  vi.restoreAllMocks();
});
