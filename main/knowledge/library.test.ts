import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, renameSync, rmSync, statSync, symlinkSync, truncateSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { KbSyncProgress } from '#shared/records/knowledge';
import { temporaryFolder } from '../../tests/temporary-folder';
import { workerFile } from '../worker';
import { KnowledgeBase } from './folders/knowledge-base';
import { type FoldersNews, MountedFolders } from './folders/mounted-folders';
import { externalReferences } from './shelf/external-process';
import { ReferenceShelf } from './shelf/shelf';
import { ImportedWorks } from './shelf/works';

vi.mock('better-sqlite3', { spy: true });

let home: string;
let root: string;
let path: string;
let news: FoldersNews[];
let hear: (told: FoldersNews) => void;
let folders: MountedFolders;
let knowledge: KnowledgeBase;
let works: ImportedWorks;
let shelf: ReferenceShelf;

beforeEach(() => {
  home = temporaryFolder();
  root = join(home, '资料');
  path = join(home, 'knowledge-base/kb-index.sqlite');
  news = [];
  hear = () => {};
  folders = new MountedFolders(path, (told) => {
    news.push(told);
    hear(told);
  });
  knowledge = new KnowledgeBase(path);
  works = new ImportedWorks(join(home, 'reference-shelf/shelf.sqlite'));
  shelf = new ReferenceShelf(join(home, 'reference-shelf/shelf.sqlite'));
  write('设定/北境.md', '# 北境\n长夜里的雪城，钟楼每逢大雪便敲响。');
  write('旧城.txt', `第一章 雨夜\n林舟推开门，风里带着雨的气味。\n${'旧城的灯火照着长街。\n'.repeat(2500)}`);
});
afterEach(async () => {
  await folders.close();
  for (const store of [knowledge, works, shelf]) store.close();
});

function write(relPath: string, content: string | Buffer) {
  mkdirSync(dirname(join(root, relPath)), { recursive: true });
  writeFileSync(join(root, relPath), content);
}
const mount = (options = {}) => folders.addMount({ rootPath: root, enabledByDefault: true }, options);
const found = (query: string, filter = {}) => knowledge.search(query, filter).hits.map(({ relPath }) => relPath);
const listed = () => knowledge.listTree({}).docs.map(({ relPath }) => relPath);
const phases = () =>
  news.flatMap((told) => ('progress' in told ? [told.progress] : [])).map(({ phase }: KbSyncProgress) => phase);

describe('a mounted folder', () => {
  test('is searched and read, and follows what becomes of its files', async () => {
    const status = await mount();
    expect(status).toMatchObject({ name: '资料', docCount: 2, noteCount: 1, longWorkCount: 1, lastError: null });
    expect(phases()).toEqual(['scanning', 'indexing', 'indexing', 'done']);
    expect(news.filter((told) => 'syncing' in told)).toEqual([{ syncing: [status.id] }, { syncing: [] }]);
    expect(found('雪城的鐘樓')).toEqual(['设定/北境.md']);
    expect(found('推开门的场景')).toEqual(['旧城.txt']);
    expect(found('雪城', { folderPrefix: '/设定/' })).toHaveLength(1);
    expect(found('雪城', { folderPrefix: '设' })).toEqual([]);

    const ids = () => knowledge.listTree({}).docs.map(({ docId }) => docId);
    const before = ids();
    const later = new Date(Date.now() + 5000);
    utimesSync(join(root, '旧城.txt'), later, later);
    write('设定/北境.md', '# 北境\n如今只剩驼铃。');
    write('新.md', '孤舟');
    rmSync(join(root, '旧城.txt'));
    news = [];
    await folders.syncMount(status.id);
    expect(phases()).toEqual(['scanning', 'indexing', 'indexing', 'cleaning', 'done']);
    expect([found('雪城'), found('驼铃'), found('孤舟'), found('长街')]).toEqual([[], ['设定/北境.md'], ['新.md'], []]);
    expect(ids()).toContain(before[0]);

    expect(await folders.removeMount(status.id)).toBe(true);
    expect(await folders.removeMount(status.id)).toBe(false);
    const db = new Database(path);
    for (const table of ['kb_docs', 'kb_paragraphs', 'kb_chunks', 'kb_fts']) {
      expect(db.prepare(`SELECT count(*) FROM ${table}`).pluck().get()).toBe(0);
    }
    db.close();
  });

  test('keeps what was indexed of files that can no longer be read', async () => {
    const { id } = await mount();
    write('坏.epub', 'kein zip');
    write('空.md', '');
    truncateSync(join(root, '旧城.txt'), 0);
    symlinkSync(home, join(root, '外'));
    symlinkSync(join(root, '设定'), join(root, '转'));
    const status = await folders.syncMount(id);
    expect(status.lastError).toBe('1 份文件解析失败（旧索引未更新）：坏.epub: EPUB 文件已损坏，或不是有效的压缩包');
    expect(listed()).toEqual(['设定/北境.md']);

    renameSync(root, join(home, '移走'));
    expect((await folders.syncMount(id)).lastError).toBe('文件或文件夹已不在原处，可能被移走或删除');
    mkdirSync(root);
    expect((await folders.syncMount(id)).lastError).toContain('身份已变更');
    expect(listed()).toEqual(['设定/北境.md']);
  });

  test('is not called mounted when its failure cannot even be noted', async () => {
    await mount({ syncNow: false });
    const db = new Database(path);
    // As on a full disk.
    for (const change of ['INSERT ON kb_docs', 'UPDATE ON kb_mounts']) {
      db.exec(`CREATE TRIGGER "${change}" BEFORE ${change} BEGIN SELECT RAISE (ABORT, '磁盘已满'); END`);
    }
    db.close();
    await expect(folders.syncMount(knowledge.listMounts(null)[0]!.id)).rejects.toThrow('磁盘已满');
    expect(phases().at(-1)).toBe('error');
  });

  test('is read again after a change, also in a hidden folder of a book that was renamed', async () => {
    const [book, renamed] = [join(home, '甲'), join(home, '乙')];
    root = join(book, '.notes');
    write('甲.md', '孤舟');
    await mount();
    expect(await folders.stopWatchersUnder(book)).toBe(1);
    write('丁.md', '长街');
    renameSync(book, renamed);
    folders.moveBook(book, renamed);
    await vi.waitFor(() => expect(found('长街')).toEqual(['丁.md']));
    root = join(renamed, '.notes');
    // The watcher needs a moment before it sees changes.
    await vi.waitFor(
      () => {
        write('乙.md', `驼铃${Date.now()}`);
        expect(found('驼铃')).toEqual(['乙.md']);
      },
      { timeout: 15_000, interval: 2500 },
    );
  }, 20_000);

  test('stays where it is when only the records of its book are put aside, or another mount has the new place', async () => {
    const [book, renamed] = [join(home, '甲'), join(home, '乙')];
    for (root of [join(book, '资料'), join(renamed, '资料')]) {
      write('甲.md', '孤舟');
      await mount();
    }
    folders.moveBook(renamed, join(home, '别处'));
    folders.moveBook(book, renamed);
    expect(knowledge.listMounts(null).map(({ rootPath }) => rootPath)).toEqual([join(book, '资料'), root]);
  });

  test('has one record, by whatever path it is reached', async () => {
    const { id, createdAt } = await mount({ syncNow: false });
    symlinkSync(root, join(home, '链'));
    const again = await folders.addMount({ rootPath: join(home, '链'), name: ' 笔记 ' }, { enableForBookKey: home });
    expect(again).toMatchObject({ id, createdAt, name: '笔记', enabledByDefault: true, bookScopes: { [home]: true } });
    expect(again).not.toHaveProperty('rootIdentity');
  });

  test('gives its room back to the disk when it is removed, and others are found as before', async () => {
    const { id } = await mount();
    await folders.addMount({ rootPath: join(root, '设定'), enabledByDefault: true });
    const taken = () => statSync(path).size + statSync(`${path}-wal`).size;
    const before = taken();
    await folders.removeMount(id);
    expect(taken()).toBeLessThan(before / 3);
    expect([found('雪城'), found('长街')]).toEqual([['北境.md'], []]);
    write('设定/旧城.txt', '长街');
    await folders.syncAll();
    expect(found('长街')).toEqual(['旧城.txt']);
  });

  test('is read again where an older version has indexed the codes of pictures', async () => {
    await mount();
    await folders.close();
    const index = new Database(path);
    index.exec("UPDATE kb_paragraphs SET text = 'data:image/png;base64,iVBO'; UPDATE kb_docs SET full_text = ''");
    index.pragma('user_version = 0');
    index.close();
    folders = new MountedFolders(path, () => {});
    await folders.syncAll();
    const { docId } = knowledge.listTree({}).docs.find(({ format }) => format === 'md')!;
    expect(knowledge.readDoc(docId, null).content).toMatch('雪城');
  });

  test('is removed while it is being read', async () => {
    let removal: Promise<boolean> | undefined;
    hear = (told) => {
      if (!('progress' in told) || told.progress.phase !== 'indexing') return;
      removal ??= folders.removeMount(told.progress.mountId);
    };
    await mount();
    expect(await removal).toBe(true);
    expect([listed(), phases()]).toEqual([[], ['scanning', 'indexing']]);
  });

  test('is removed while others are read, which are all read nevertheless', async () => {
    const ids: string[] = [];
    for (const name of ['甲', '乙', '丙']) {
      root = join(home, name);
      write(`${name}.md`, '孤舟');
      ids.push((await mount({ syncNow: false })).id);
    }
    await folders.stopWatchersUnder(home);
    await Promise.all([folders.syncAll(), folders.removeMount(ids[1]!)]);
    expect(listed()).toEqual(['丙.md', '甲.md']);
  });
});

test('each book has its own folders, and keeps them when it is renamed', async () => {
  const [book, renamed] = [join(home, '甲'), join(home, '乙')];
  const { id: mountId } = await folders.addMount({ rootPath: root });
  const isEnabled = (bookKey: string | null) => knowledge.listMounts(bookKey)[0]!.effectiveEnabled;
  folders.updateScope(mountId, { bookKey: book, bookEnabled: true, name: '长'.repeat(100) });
  expect([isEnabled(book), isEnabled(renamed), isEnabled(null)]).toEqual([true, false, false]);
  expect(knowledge.listMounts(book)[0]!.name).toHaveLength(80);
  const { id: long } = await folders.addMount(
    { rootPath: join(root, '设定'), name: '长'.repeat(85) },
    { syncNow: false },
  );
  expect(folders.updateScope(long, { bookKey: book, bookEnabled: null }).name).toHaveLength(85);

  const { docId } = knowledge.listTree({ bookKey: book }).docs[0]!;
  const read = (bookKey: string | null) => knowledge.readDoc(docId, bookKey).title;
  expect(read(book)).toBe('北境');
  expect(() => read(null)).toThrow(expect.objectContaining({ code: 'KB_SCOPE_DENIED' }));
  expect(knowledge.search('雪城', { bookKey: renamed })).toMatchObject({ available: false, activeMountCount: 0 });

  expect(folders.moveBook(book, renamed)).toBe(1);
  expect([isEnabled(book), isEnabled(renamed)]).toEqual([false, true]);
  expect([folders.moveBook(renamed), folders.moveBook(renamed)]).toEqual([1, 0]);

  folders.updateScope(mountId, { enabledByDefault: true });
  folders.updateScope(mountId, { bookKey: book, bookEnabled: false });
  expect(folders.spreadOverBooks([book, renamed])).toBe(1);
  expect([isEnabled(book), isEnabled(renamed), isEnabled(null)]).toEqual([false, true, false]);
});

describe('searching', () => {
  test.each(['林舟推开门，风里带着雨的气味', '林舟推开'])('finds %s of a novel behind many notes', async (words) => {
    for (let note = 0; note < 70; note++) write(`笔记/${note}.md`, `林舟推门而入，第${note}条。`);
    await mount();
    const hits = knowledge.search(words, { limit: 15 }).hits;
    expect(hits[0]).toMatchObject({ relPath: '旧城.txt', chapterTitle: '第一章 雨夜', paragraphStart: 1 });
    expect(hits).toHaveLength(15);
  });

  test.each([
    ['', '请输入检索关键词。'],
    ['雪', '在当前启用的知识库中未检索到与“雪”直接匹配的内容。'],
    ['不存在的词语', '在当前启用的知识库中未检索到与“不存在的词语”直接匹配的内容。'],
    ['请问', '共在 1 个知识库中命中 1 条结果（技巧/卡片优先排序）。'],
    ['_%', '共在 1 个知识库中命中 1 条结果（技巧/卡片优先排序）。'],
    ['"OR" (', '在当前启用的知识库中未检索到与“"OR" (”直接匹配的内容。'],
  ])('%j is answered with %s', async (query, message) => {
    write('问.md', '请问，阁下是谁？进度 5_%。');
    await mount();
    expect(knowledge.search(query, {}).message).toBe(message);
  });
});

describe('reading', () => {
  const docId = (title: string) => knowledge.listTree({}).docs.find((doc) => doc.title === title)!.docId;

  test('a long work shows its beginning and is read by ranges', async () => {
    await mount();
    const novel = docId('旧城');
    const preview = knowledge.readDoc(novel, null);
    expect(preview.content).toMatch(/^### 第一章 雨夜\n\n\[#1\] 第一章 雨夜\n\n\[#2\] 林舟推开门/);
    expect(preview.guidance).toContain(`（共 27,522 字 / 2502 段）`);
    const range = (asked: object) => {
      const { startOrdinal, endOrdinal, hasMoreBefore, hasMoreAfter } = knowledge.readRange({ docId: novel, ...asked });
      return [startOrdinal, endOrdinal, hasMoreBefore, hasMoreAfter];
    };
    expect(range({})).toEqual([1, 35, false, true]);
    expect(range({ startIdx: 10, endIdx: 500, beforeCount: 40, afterCount: 40 })).toEqual([1, 120, false, true]);
    expect(range({ startIdx: 9999 })).toEqual([2497, 2502, true, false]);
  });

  test('the paragraph that was asked for comes before its context', async () => {
    write('长段.md', Array.from({ length: 12 }, (_, at) => `${at + 1}${'长'.repeat(5000)}`).join('\n'));
    write('巨段.md', '长'.repeat(25_000));
    await mount();
    const { startOrdinal, endOrdinal } = knowledge.readRange({
      docId: docId('长段'),
      startIdx: 10,
      endIdx: 10,
      beforeCount: 6,
    });
    expect([startOrdinal, endOrdinal]).toEqual([7, 10]);
    const { paragraphs } = knowledge.readRange({ docId: docId('巨段') });
    expect(paragraphs).toEqual([{ ordinal: 1, chapterTitle: '巨段', text: `${'长'.repeat(23_999)}…` }]);
    expect(() => knowledge.readRange({ docId: 'kbd_0' })).toThrow(expect.objectContaining({ code: 'NOT_FOUND' }));
  });
});

describe('the reference shelf', () => {
  const imported = async () => {
    write('旧城.md', `# 旧城\n## 雨夜\n${Array.from({ length: 99 }, (_, at) => `灯火照着第${at}条长街。`).join('\n')}`);
    return works.importFile(join(root, '旧城.md'));
  };

  test('is searched, read and emptied', async () => {
    const { available, jobId, message } = await shelf.search({ query: '灯火' });
    expect([available, message.startsWith('当前参考书架为空')]).toEqual([false, true]);
    expect(shelf.getResult({ jobId }).message).toBe(message);

    const work = await imported();
    expect(work).toMatchObject({ title: '旧城', sourceFormat: 'md', chapterCount: 1, paragraphCount: 100 });
    expect((await shelf.search({ query: '的' })).message).toContain('检索词过短');
    const { hits } = await shelf.search({ query: '燈火', limit: 0 });
    expect(hits).toHaveLength(1);
    const [hit] = hits;
    expect(await shelf.getCard({ cardId: hit!.hitId })).toMatchObject({
      work_title: '旧城',
      volume_title: '正文',
    });
    const { volumeId } = hit!;
    const range = async (request: object) => {
      const { startOrdinal, endOrdinal } = await shelf.readRange({ volumeId, ...request });
      return [startOrdinal, endOrdinal];
    };
    expect(await range({ start: 'p012' })).toEqual([4, 24]);
    expect(await range({ start: 'p012', beforeCount: 200 })).toEqual([1, 24]);
    await expect(range({ source: 'external' })).rejects.toThrow('找不到分卷或参考位置');

    for (let at = 0; at < 51; at++) await shelf.search({ query: '灯火' });
    expect(shelf.getResult({ jobId }).message).toBe('检索任务已过期或不存在，请重新发起检索。');
    expect([works.deleteWork(work.workId), works.deleteWork(work.workId)]).toEqual([true, false]);
    expect((await shelf.listOverview()).works).toEqual([]);
  });

  test('consults an external database', async () => {
    const path = join(home, 'reference-v2.sqlite');
    await expect(shelf.setExternalDbPath(path)).rejects.toThrow(`外部参考库文件不存在: ${path}`);
    writeFileSync(path, 'x'.repeat(5000));
    await expect(shelf.setExternalDbPath(path)).rejects.toThrow();
    const externalDbError = expect.stringContaining('文件不是数据库');
    expect(await shelf.listOverview()).toMatchObject({ externalDbPath: path, externalDbError });
    rmSync(path);
    const db = new Database(path);
    db.exec(`CREATE TABLE works (work_id, title, deleted); CREATE TABLE volumes (volume_id, work_id, title);
      CREATE TABLE revisions (volume_id, revision_id, count, imported);`);
    await expect(shelf.setExternalDbPath(path)).rejects.toThrow('外部数据库缺少必要表 "blocks"');
    db.exec(`CREATE TABLE blocks (volume_id, revision_id, ordinal, kind, text);
      CREATE TABLE structures (volume_id, revision_id, type, title, start, "end");
      CREATE TABLE dossier_facets (id INTEGER PRIMARY KEY, facet_id, work_id, entity_type, title, content, evidence_json, search_text);
      CREATE VIRTUAL TABLE facet_fts USING fts5 (tokens);
      INSERT INTO works VALUES ('w', '外书', NULL), ('x', '删', 1); INSERT INTO volumes VALUES ('v', 'w', '上');
      INSERT INTO revisions VALUES ('v', 'r1', 9, 1), ('v', 'r2', 3, 2);
      INSERT INTO blocks VALUES ('v', 'r2', 1, 'text', '一'), ('v', 'r2', 2, 'text', '二'), ('v', 'r2', 3, 'image', '图');
      INSERT INTO structures VALUES ('v', 'r2', 'chapter', '长章', 1, 3), ('v', 'r2', 'chapter', '短章', 2, 2);
      INSERT INTO dossier_facets VALUES (1, 'f1', 'w', 'character', '林舟', '灯火下的人', '[{"volume_id":"v","start":2}]', '灯火'),
        (2, 'f2', 'w', 'city', '旧城', '灯火之城', 'broken', '灯火');
      INSERT INTO facet_fts (rowid, tokens) VALUES (1, '灯火'), (2, '灯火');`);
    db.close();
    expect(await shelf.setExternalDbPath(path)).toMatchObject({
      works: [{ workId: 'w', title: '外书', chapterCount: 2, paragraphCount: 12, source: 'external' }],
      externalWorksCount: 1,
    });
    const ask = async (categories?: string[]) =>
      (await shelf.search({ query: '灯火', categories })).hits.map(({ hitId, volumeId }) => [hitId, volumeId]);
    expect(await ask()).toEqual([
      ['ext:facet:1', 'v'],
      ['ext:facet:2', ''],
    ]);
    expect(await ask(['Setting'])).toEqual([['ext:facet:2', '']]);
    expect(await ask(['passage'])).toEqual([]);
    expect(await shelf.getCard({ cardId: 'facet:f1' })).toMatchObject({ work_title: '外书' });
    expect(await shelf.readRange({ volumeId: 'v' })).toMatchObject({
      paragraphs: [
        { ordinal: 1, chapterTitle: '长章', text: '一' },
        { ordinal: 2, chapterTitle: '短章', text: '二' },
      ],
      totalParagraphs: 3,
      source: 'external',
    });
    rmSync(path);
    await expect(shelf.getCard({ cardId: 'facet:f1' })).rejects.toThrow('外部参考库文件不存在');
    expect(await shelf.setExternalDbPath(null)).toEqual({ works: [], externalDbPath: null, externalWorksCount: 0 });
  });

  test('gives up an external database that never answers, and leaves nothing behind when the program has gone', async () => {
    const path = join(home, 'endless.sqlite');
    const db = new Database(path);
    db.exec(`CREATE VIEW works AS WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n)
        SELECT 1 AS work_id, 2 AS title, NULL AS deleted FROM n WHERE i < 0;
      CREATE TABLE volumes (volume_id, work_id, title); CREATE TABLE blocks (x);
      CREATE TABLE revisions (volume_id, revision_id, count, imported);`);
    db.close();
    const external = externalReferences(path, 1500);
    await expect(external.listWorks()).rejects.toThrow('读取外部参考库超时');
    const again = performance.now();
    await expect(external.getCard({ cardId: 'scene:1' })).rejects.toThrow('读取外部参考库超时');
    expect(performance.now() - again).toBeLessThan(1000);

    const gone = '1';
    const left = spawn(process.execPath, [workerFile('external-reference'), gone], {
      stdio: ['pipe', 'ignore', 'ignore'],
    });
    left.stdin.end(JSON.stringify({ name: 'read', args: [path, 'listWorks', []] }));
    expect(await once(left, 'exit')).toEqual([null, 'SIGKILL']);
  });
});

test('a damaged index is put aside and begun anew', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await mount();
  knowledge.close();
  await folders.close();
  const size = statSync(path).size;
  writeFileSync(path, Buffer.alloc(size, 'x'));
  expect(() => knowledge.listMounts(null)).toThrow(expect.objectContaining({ code: 'INDEX_DAMAGED' }));
  folders = new MountedFolders(path, () => {});
  await folders.setAside();
  expect(knowledge.listMounts(null)).toEqual([]);
  expect((await mount()).docCount).toBe(2);
});

test.each([
  ['杀毒软件', 'Could not locate the bindings file. Tried:\n → /node_modules/better-sqlite3/build/better_sqlite3.node'],
  ['g++', "version `GLIBC_2.34' not found (required by /node_modules/better-sqlite3/prebuilds/linux-x64.node)"],
])('who lacks the database reads of %s, and nothing about the rights of a folder', async (cause, reason) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.mocked(Database).mockImplementationOnce(function open() {
    throw new Error(reason);
  } as never);
  await expect(shelf.listOverview()).rejects.toThrow(cause);
});
