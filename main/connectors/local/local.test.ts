/*
 * Runs the local connector functions against real files and SQLite databases in a temporary
 * folder, made anew before each test. A test fills the folder with `write` or `change`, pins it or
 * one file in it with `connectorTo`, and passes the resulting record to the functions. They run in
 * the test process itself, except for the calls through `localReads`, which go to a process of
 * their own. Links are tried both when they are there beforehand and when another process keeps
 * swapping them in during the reads. The SQL guard is also checked alone, with tables of refused
 * and allowed statements.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3';
import { beforeEach, describe, expect, onTestFinished, test } from 'vitest';
import { temporaryFolder } from '../../../tests/temporary-folder';
import { resolveLocalDataRoot } from '../../sources';
import type { KbConnectorRecord } from '../records';
import { exploreConnectorDir, grepConnectorFiles, readConnectorFileSlice } from './files';
import { localReads } from './reader';
import { validateReadOnlySql } from './sql-guard';
import { inspectSqliteDatabase, querySqliteReadOnly } from './sqlite';

let root: string;
/**
 * Pins the path as it is at this moment, so what happens to the folder afterwards is judged
 * against this record. Only the fields set here exist; the cast hides that the others are missing.
 */
const connectorTo = (path: string) => {
  const { realPath, ...pinned } = resolveLocalDataRoot(path);
  const record: Partial<KbConnectorRecord> = { id: 'kbc_a', kind: 'local-data', rootPath: realPath, ...pinned };
  return record as KbConnectorRecord;
};
/**
 * Creates missing parent folders, so a test can name a nested path at once.
 */
function write(relPath: string, content: string | Buffer) {
  mkdirSync(dirname(join(root, relPath)), { recursive: true });
  writeFileSync(join(root, relPath), content);
}

beforeEach(() => {
  root = temporaryFolder();
});

describe('a folder', () => {
  test('is listed from near to far, up to a limit', () => {
    // The deepest file is written first, so the expected order cannot come from the order of
    // writing. The hidden .git must not show up.
    write('乙/深/b.md', '1234');
    write('甲.sqlite', '');
    write('.git/config', 'x');
    expect(exploreConnectorDir(connectorTo(root))).toEqual({
      connectorId: 'kbc_a',
      rootType: 'directory',
      basePath: '.',
      entries: [
        { relPath: '甲.sqlite', name: '甲.sqlite', kind: 'file', ext: '.sqlite', sizeBytes: 0, isSqlite: true },
        { relPath: '乙', name: '乙', kind: 'dir', sizeBytes: 0 },
        { relPath: '乙/深', name: '深', kind: 'dir', sizeBytes: 0 },
        { relPath: '乙/深/b.md', name: 'b.md', kind: 'file', ext: '.md', sizeBytes: 4 },
      ],
      truncated: false,
    });
    // A backslash at the end is accepted, and `basePath` comes back without it. Two entries lie
    // below 乙, fewer than the limit of 4.
    expect(exploreConnectorDir(connectorTo(root), '乙\\', 4)).toMatchObject({ basePath: '乙', truncated: false });
    // The root has four visible entries, so the fourth one meets a full list and sets `truncated`.
    expect(exploreConnectorDir(connectorTo(root), '', 3)).toMatchObject({ entries: { length: 3 }, truncated: true });
  });

  test('is searched by word and by pattern', () => {
    // Covers both kinds of line end, other letter cases and a line that has to be cut: trimmed,
    // the second one has 305 characters, of which 240 remain.
    write('a.md', `风\r\n  Snow ${'长'.repeat(300)}\nsnow\n`);
    write('b.txt', 'SNOW');
    write('c.log', 'snow');
    write('d.md', Buffer.from('snow\0'));
    const connector = connectorTo(root);
    const found = grepConnectorFiles(connector, ' snow ');
    // The three are a.md, b.txt and d.md. The last is counted although its zero character keeps it
    // from matching; c.log does not have a searched extension.
    expect(found).toMatchObject({ query: 'snow', scannedFiles: 3, truncated: false });
    expect(found.matches.map(({ relPath, line }) => `${relPath}:${line}`)).toEqual(['a.md:2', 'a.md:3', 'b.txt:1']);
    expect(found.matches[0]!.text).toHaveLength(240);
    expect(grepConnectorFiles(connector, '^sn.w$', { regex: true }).matches).toHaveLength(2);
    expect(grepConnectorFiles(connector, 'snow', { maxMatches: 0 })).toMatchObject({ matches: [{}], truncated: true });
    const refused = [
      ['(a+)+', '正则表达式过于复杂'],
      ['.*.*x', '正则表达式过于复杂'],
      ['(', '正则表达式语法无效'],
      ['长'.repeat(201), '检索词无效'],
    ];
    for (const [query, error] of refused) {
      expect(() => grepConnectorFiles(connector, query!, { regex: true })).toThrow(error);
    }
  });

  test.each([
    ['in which Excel saves a table on a Chinese computer', Buffer.from('b4acc3fb0ad1a9', 'hex')],
    ['that Notepad calls Unicode', Buffer.from('\uFEFF船名\n雪', 'utf16le')],
  ])('is read also in the encoding %s', (_, text) => {
    write('a.csv', text);
    const connector = connectorTo(root);
    expect(grepConnectorFiles(connector, '雪').matches).toEqual([{ relPath: 'a.csv', line: 2, text: '雪' }]);
    expect(readConnectorFileSlice(connector, 'a.csv').content).toBe('1: 船名\n2: 雪');
  });

  test('shows some lines of a text', () => {
    write('ab.md', 'a\nb\n');
    write('empty.md', '');
    write('long.md', '雪'.repeat(40_000));
    write('ten.md', '1\n2\n3\n4\n5\n6\n7\n8\n9\n10');
    // The zero lies just behind the 4096 bytes that are looked at, so this file is accepted, while
    // early.txt is refused.
    write('late.txt', Buffer.from(`${'a'.repeat(4096)}\0`));
    write('early.txt', Buffer.from('a\0'));
    // The content is harmless text, so the refusal comes from the extension alone, which is
    // compared in lower case.
    write('P.PNG', 'x');
    const connector = connectorTo(root);
    const slice = (relPath: string, start?: number, count?: number) =>
      readConnectorFileSlice(connector, relPath, start, count);
    expect(slice('ab.md', 2)).toMatchObject({ content: '2: b\n3: ', endLine: 3, totalLines: 3, truncated: false });
    expect(slice('empty.md')).toMatchObject({ content: '1: ', totalLines: 1 });
    expect(slice('ten.md', 50)).toMatchObject({ content: '', startLine: 11, endLine: 10, truncated: false });
    expect(slice('ten.md', 2, 3)).toMatchObject({ content: '2: 2\n3: 3\n4: 4', truncated: true });
    const { content, truncated } = slice('long.md');
    // The number and its separator take 3 bytes and 5460 characters take 3 each, which makes
    // 16383. The one byte left of 16384 cannot hold another character, and half a one must not
    // appear.
    expect([Buffer.byteLength(content), content.endsWith('雪'), truncated]).toEqual([16_383, true, true]);
    expect(slice('late.txt')).toMatchObject({ totalLines: 1 });
    expect(() => slice('early.txt')).toThrow('检测到二进制空字节');
    expect(() => slice('P.PNG')).toThrow('拒绝以文本方式读取二进制或数据库文件');
  });

  test('is left by no path, link or exchange', () => {
    const outside = temporaryFolder();
    writeFileSync(join(outside, 'secret.md'), 'secret');
    write('in/a.md', 'a');
    write('.hidden/a.md', 'secret');
    symlinkSync(outside, join(root, 'link'));
    symlinkSync(join(outside, 'secret.md'), join(root, 'link.md'));
    const connector = connectorTo(root);
    // Neither the links nor the hidden folder are listed, so whatever a listing returns lies in
    // the folder itself.
    expect(exploreConnectorDir(connector).entries.map(({ relPath }) => relPath)).toEqual(['in', 'in/a.md']);
    expect(grepConnectorFiles(connector, 'secret').matches).toEqual([]);
    const paths = ['../a.md', 'in/../../a.md', 'link/secret.md', 'link.md', '.hidden/a.md', join(outside, 'secret.md')];
    // The second argument of `expect` names the path in the message when a case fails.
    for (const path of paths) expect(() => readConnectorFileSlice(connector, path), path).toThrow();
    for (const path of ['..', 'in/../..', 'link', '.hidden', outside]) {
      for (const read of [exploreConnectorDir, inspectSqliteDatabase])
        expect(() => read(connector, path), path).toThrow();
      expect(() => grepConnectorFiles(connector, 'secret', { subPath: path }), path).toThrow();
    }
    // The folder itself becomes a link to another one.
    renameSync(root, `${root}-old`);
    symlinkSync(outside, root);
    for (const read of [exploreConnectorDir, inspectSqliteDatabase]) {
      expect(() => read(connector)).toThrow('已被替换为符号链接');
    }
    // Puts the renamed folder into the other temporary one, so that it does not stay behind under
    // a name of its own.
    renameSync(`${root}-old`, join(outside, 'old'));
  });
});

/** Exchanges a folder for a link and back, again and again. */
const EXCHANGE = `const { renameSync, symlinkSync, unlinkSync } = require('fs');
  const [folder, target] = process.argv.slice(1);
  process.stdout.write('.');
  for (;;) {
    renameSync(folder, folder + '2');
    symlinkSync(target, folder);
    unlinkSync(folder);
    renameSync(folder + '2', folder);
  }`;

test('a folder that becomes a link just while it is read leads nowhere', async () => {
  const outside = temporaryFolder();
  mkdirSync(join(root, 'in'));
  // Both folders hold files of the same names, and only the text tells which of them a read has
  // reached.
  for (const [folder, text] of [
    [join(root, 'in'), 'mine'],
    [outside, 'secret'],
  ]) {
    writeFileSync(join(folder!, 'a.md'), text!);
    const db = new Database(join(folder!, 'a.db'));
    db.exec(`CREATE TABLE t AS SELECT '${text}' AS x`);
    db.close();
  }
  const connector = connectorTo(root);
  const exchanging = spawn(process.execPath, ['-e', EXCHANGE, join(root, 'in'), outside]);
  // The other process loops for ever and has to be killed. Waiting for its exit ensures that it no
  // longer renames anything once the test is over.
  onTestFinished(async () => {
    exchanging.kill('SIGKILL');
    await once(exchanging, 'exit');
  });
  // The dot is written just before the loop starts, so the reads do not run out their time before
  // the other process is up.
  await once(exchanging.stdout, 'data');
  let seen = '';
  // Without the checks, it takes some 100 ms until the first secret is read.
  for (const until = performance.now() + 1500; performance.now() < until; ) {
    // Takes turns with the three ways to a file's content. The letter e occurs in both texts, so
    // the search would report either.
    for (const read of [
      () => readConnectorFileSlice(connector, 'in/a.md').content,
      () => grepConnectorFiles(connector, 'e').matches.map(({ text }) => text),
      () => querySqliteReadOnly(connector, 'SELECT x FROM t', { relPath: 'in/a.db' }).rows,
    ]) {
      // A read may fail when it meets the exchange, which is as good as a refusal here. Only what
      // was returned counts.
      try {
        seen += JSON.stringify(read());
      } catch {}
    }
  }
  // Shows that some reads did succeed; if all had failed, the next expectation would hold without
  // proving anything.
  expect(seen).toContain('mine');
  expect(seen).not.toContain('secret');
});

describe('a database', () => {
  let path: string;
  /** Changes it as its own program would. */
  function change(...statements: string[]) {
    const db = new Database(path);
    for (const statement of statements) db.exec(statement);
    db.close();
  }

  // Runs after the outer `beforeEach`, which has to set `root` first.
  beforeEach(() => {
    path = join(root, 'a.db');
    // Holds what is hard to pass on: a name with a space, an id of 2^53 + 1 that no JavaScript
    // number can represent, a text of 300 characters and a blob.
    change(
      'CREATE TABLE "人 物" (id INTEGER PRIMARY KEY, name TEXT NOT NULL, picture BLOB)',
      `INSERT INTO "人 物" VALUES (9007199254740993, '${'长'.repeat(300)}', x'0102'), (2, '乙', NULL)`,
      'CREATE VIRTUAL TABLE docs USING fts5(body)',
      'CREATE VIEW names AS SELECT name FROM "人 物"',
    );
  });

  test('tells what it contains', () => {
    const { relPath, tables } = inspectSqliteDatabase(connectorTo(root));
    expect(relPath).toBe('a.db');
    // The tables that fts5 creates for its own use beside docs must not be listed, and the rows of
    // a view are not counted.
    expect(tables.map(({ name, type, rowCount }) => [name, type, rowCount])).toEqual([
      ['docs', 'fts5', 0],
      ['人 物', 'table', 2],
      ['names', 'view', undefined],
    ]);
    expect(tables[1]).toMatchObject({
      columns: [
        { name: 'id', type: 'INTEGER', pk: true },
        { name: 'name', type: 'TEXT', notnull: true },
        { name: 'picture', type: 'BLOB' },
      ],
      sampleRows: [{ id: 2 }, { id: '9007199254740993', name: `${'长'.repeat(200)}…`, picture: '<BLOB 2 bytes>' }],
    });
  });

  test('is queried up to a limit of rows and bytes', () => {
    // The record points to the file itself, so the queries need no path.
    const connector = connectorTo(path);
    const numbers = (count: number) =>
      `WITH RECURSIVE r(x) AS (SELECT 1 UNION ALL SELECT x+1 FROM r WHERE x<${count}) SELECT x, 0.5 AS y FROM r`;
    const query = (sql: string, limit?: number) => querySqliteReadOnly(connector, sql, { limit });
    // The size comes to 64 + 9 + 15 = 88: a fixed part, the column names as JSON and the row as
    // JSON.
    expect(query(numbers(1))).toEqual({
      connectorId: 'kbc_a',
      relPath: 'a.db',
      columns: ['x', 'y'],
      rows: [{ x: 1, y: 0.5 }],
      rowCount: 1,
      truncated: false,
      byteSize: 64 + '["x","y"]'.length + '{"x":1,"y":0.5}'.length,
    });
    expect(query(numbers(50))).toMatchObject({ rowCount: 50, truncated: false });
    // Asking for 500 does not lift the limit of 50, and the 51st row makes the result truncated.
    expect(query(numbers(51), 500)).toMatchObject({ rowCount: 50, truncated: true });
    expect(query(numbers(2), 1)).toMatchObject({ rowCount: 1, truncated: true });
    // Builds a single row with 2000 characters in each column. At 30 columns, some 60,000
    // characters, the row is still returned but marked as truncated; at 100 not even this first
    // row is.
    const wide = (columns: number) =>
      `SELECT ${Array.from({ length: columns }, (_, at) => `printf('%2000s', 'x') AS c${at}`)}`;
    expect(query(wide(30))).toMatchObject({ rowCount: 1, truncated: true });
    expect(query(wide(100))).toMatchObject({ rowCount: 0, truncated: true });
    // The guard blanks the comment before it looks for a second statement, so nothing seems to
    // follow the semicolon.
    expect(query('SELECT 1 AS a; -- and no more').rows).toEqual([{ a: 1 }]);
    // Rows are objects, so a second column of the same name would overwrite the first if it were
    // not renamed.
    expect(query("SELECT * FROM (SELECT '子' AS name) JOIN (SELECT '父' AS name)").rows).toEqual([
      { name: '子', 'name:1': '父' },
    ]);
  });

  test('is found in its folder when it is the only one', () => {
    expect(querySqliteReadOnly(connectorTo(path), 'select 1;', { relPath: './a.db' }).relPath).toBe('a.db');
    expect(() => inspectSqliteDatabase(connectorTo(path), 'b.db')).toThrow('当前连接器直接指向单数据库文件「a.db」');
    // An empty file counts as a database by its name, so the folder now has two and a path is
    // required. The .txt file is not among those offered.
    write('b.db', '');
    write('c.txt', '');
    expect(() => inspectSqliteDatabase(connectorTo(root))).toThrow('请通过 relPath 指定其一: a.db, b.db');
    expect(() => inspectSqliteDatabase(connectorTo(root), 'c.txt')).toThrow('目标文件不是受支持的 SQLite 数据库');
  });

  test('stays as it is, and nothing appears beside it', () => {
    // The database is now at rest with a write-ahead log, the case in which it is read from a copy
    // in memory. Opened by its path, it would get two more files beside it.
    change('PRAGMA journal_mode = WAL');
    const connector = connectorTo(root);
    expect(inspectSqliteDatabase(connector).tables).toHaveLength(3);
    expect(readdirSync(root)).toEqual(['a.db']);
    // Its own program has it open.
    const db = new Database(path);
    // The new row may still be only in the log, so this read has to go through the file itself and
    // not through a copy.
    db.exec("INSERT INTO docs VALUES ('new')");
    expect(querySqliteReadOnly(connector, 'SELECT body FROM docs').rows).toEqual([{ body: 'new' }]);
    db.close();
  });

  test('is looked into by a process of its own, also when no path is given', async () => {
    // The undefined argument has to survive the way to the other process and still mean that no
    // path is given.
    expect(await localReads.inspectSqliteDatabase(connectorTo(path), undefined)).toMatchObject({ relPath: 'a.db' });
  });

  test('is left alone when it would fill the memory', async () => {
    // Each of the four columns would be 500 million characters long, and the count over the
    // unbounded r does not come to an end. The array joins itself with commas inside the template.
    const large = ['a', 'b', 'c', 'd'].map((name) => `hex(zeroblob(250000000)) AS ${name}`);
    change(`CREATE VIEW v AS WITH RECURSIVE r(x) AS (SELECT 1 UNION ALL SELECT x+1 FROM r)
      SELECT ${large}, (SELECT count(*) FROM r)`);
    // Must go through `localReads`: called directly, it would fill the memory of the test process.
    const inspected = localReads.inspectSqliteDatabase(connectorTo(path));
    await expect(inspected).rejects.toThrow('读取本地知识库失败：占用内存过多，已停止');
  });

  test.each([
    ['DELETE FROM docs', '只读 SQL 原语仅允许以 SELECT 或 WITH 开头的查询语句'],
    ['VALUES (1)', '只读 SQL 原语仅允许以 SELECT 或 WITH 开头的查询语句'],
    ['WITH a AS (SELECT 1) INSERT INTO docs SELECT * FROM a', '安全策略已拦截禁止的 SQL 关键字: INSERT'],
    ["SELECT 1; ATTACH '/etc/passwd' AS p", '仅允许执行单条只读查询语句，禁止多语句分号拼接'],
    ["SELECT 'a''; DROP' /* ; */; DROP TABLE docs", '仅允许执行单条只读查询语句，禁止多语句分号拼接'],
    ["SELECT replace('a', 'b', 'c')", '安全策略已拦截禁止的 SQL 关键字: REPLACE'],
    ["SELECT load_extension('x')", '安全策略已拦截禁止的 SQL 关键字: LOAD_EXTENSION'],
    ['SELECT 1 /* ', 'SQL 语句包含未闭合的块注释'],
    ["SELECT 'a", 'SQL 语句包含未闭合的单引号字符串'],
    ['SELECT "a""', 'SQL 语句包含未闭合的标识符引号'],
    ['SELECT [a', 'SQL 语句包含未闭合的方括号标识符'],
    ['-- nothing', 'SQL 查询语句不含有效可执行内容'],
    [' ', 'SQL 查询语句不能为空'],
    [`SELECT ${'1'.repeat(4000)}`, 'SQL 查询语句过长（上限 4000 字符）'],
  ])('refuses %s', (sql, error) => {
    // The order of the checks decides the message: a leading DELETE fails for not being SELECT or
    // WITH, while the INSERT after WITH passes that check and is stopped as a keyword.
    expect(() => validateReadOnlySql(sql)).toThrow(error);
  });

  // Forbidden words are allowed inside quotes, brackets and comments. The semicolon and spaces
  // appended here must be gone from the result, with the rest unchanged.
  test.each([
    'SELECT \'DROP; DELETE\' AS "UPDATE"',
    'select `insert` from [delete] -- drop',
    '\nWITH a AS (SELECT 1) SELECT 1',
  ])('allows %s', (sql) => expect(validateReadOnlySql(`${sql};  `)).toBe(sql.trim()));
});
