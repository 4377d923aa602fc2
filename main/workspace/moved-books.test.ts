import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../tests/temporary-folder';
import { AppSettingsStore } from '../settings';
import { type BookRecords, MovedBooks } from './moved-books';

vi.mock('node:fs', { spy: true });

let folder: string;
let userData: string;
/** Two kinds of records. Each has, by the path of a book, the text that the book had when somebody last wrote in it. */
let stores: [Map<string, string>, Map<string, string>];
/** The program is killed after so many steps. */
let stepsLeft: number;

const records: BookRecords = {
  move(from, to) {
    for (const store of stores) {
      if (stepsLeft-- === 0) throw new Error('killed');
      const text = store.get(from);
      if (text === undefined) continue;
      if (store.has(to)) throw new Error(`${to} still has the past of another book`);
      store.delete(from);
      store.set(to, text);
    }
  },
  textsOf: (path) =>
    [...stores[0]].flatMap(([book, content]) => (book === path ? { relPath: '正文.md', content } : [])),
};
const at = (name: string) => join(folder, '书库', name);
const find = (vault = '书库', goneVault?: string) => {
  const books = readdirSync(join(folder, vault)).map((name) => join(folder, vault, name));
  new MovedBooks(userData, new AppSettingsStore(join(userData, 'settings.json'))).find(books, records, goneVault);
  return books;
};
/** Of which book each one has the past in a program that has just started. */
const look = (...vaults: [vault?: string, goneVault?: string]) =>
  find(...vaults).flatMap((book) => {
    const pasts = stores.map((store) => store.get(book)?.match(/《(.)》/)?.[1]);
    expect(pasts[0]).toBe(pasts[1]);
    return pasts[0] ? `${basename(book)}:${pasts[0]}` : [];
  });

const write = (name: string, text = `这是《${name}》里独有的第一句话。`) => {
  mkdirSync(at(name), { recursive: true });
  writeFileSync(join(at(name), '正文.md'), text);
};
const move = (from: string, to: string) => renameSync(at(from), at(to));
const copy = (from: string, to: string) => cpSync(at(from), at(to), { recursive: true });
const remove = (name: string) => rmSync(at(name), { recursive: true });

beforeEach(() => {
  folder = userData = temporaryFolder();
  for (const name of ['甲', '乙']) write(name);
  const texts = () => new Map(['甲', '乙'].map((name) => [at(name), readFileSync(join(at(name), '正文.md'), 'utf8')]));
  stores = [texts(), texts()];
  stepsLeft = Number.POSITIVE_INFINITY;
  look();
});

test.each<[string, () => unknown, string[]]>([
  ['a book gets another name, and a copy has no past', () => [move('甲', '丙'), copy('丙', '丁')], ['丙:甲', '乙:乙']],
  ['two books change their names', () => [move('甲', '丙'), move('乙', '甲'), move('丙', '乙')], ['乙:甲', '甲:乙']],
  ['a book gets the name of one that was renamed', () => [move('甲', '丙'), move('乙', '甲')], ['丙:甲', '甲:乙']],
  ['a book gets the name of a deleted one', () => [remove('甲'), move('乙', '甲')], ['甲:乙']],
  ['a new book has the name of one that was renamed', () => [move('甲', '丙'), write('甲', '')], ['丙:甲', '乙:乙']],
  [
    'a new book has the name of a deleted one',
    () => [remove('甲'), write('甲', '另一本书的开头，跟它毫无关系。')],
    ['乙:乙'],
  ],
  ['a book comes from a backup', () => [copy('甲', '丙'), remove('甲'), move('丙', '甲')], ['乙:乙', '甲:甲']],
])('%s, also when the program is killed meanwhile', (_, change, shown) => {
  change();
  for (let steps = 0, isKilled = true; isKilled; steps++) {
    stepsLeft = steps;
    try {
      find();
      isKilled = false;
    } catch (error) {
      expect(error).toEqual(new Error('killed'));
    }
  }
  stepsLeft = Number.POSITIVE_INFINITY;
  expect([look().sort(), look().sort()]).toEqual([shown.sort(), shown.sort()]);
});

test('the past of a book whose place was taken waits until its folder turns up', () => {
  renameSync(at('甲'), join(folder, '甲'));
  move('乙', '甲');
  expect(look()).toEqual(['甲:乙']);
  renameSync(join(folder, '甲'), at('丙'));
  expect(look().sort()).toEqual(['丙:甲', '甲:乙'].sort());
});

test('a folder that is reached by two paths, as in a snapshot of the disk, has a past for each', () => {
  const link = join(folder, '快照/甲');
  mkdirSync(join(folder, '快照'));
  symlinkSync(at('甲'), link);
  expect(look('快照')).toEqual([]);
  for (const store of stores) store.set(link, '《丁》');
  renameSync(at('甲'), join(folder, '甲'));
  rmSync(link);
  symlinkSync(join(folder, '甲'), link);
  expect(look('快照')).toEqual(['甲:丁']);
});

test('the books of a library that is not found are known by their names in another one, unless they are others', () => {
  copy('甲', '../新/甲');
  write('../新/乙', '另一本书的开头，跟它毫无关系。');
  rmSync(join(folder, '书库'), { recursive: true });
  expect(look('新', join(folder, '书库'))).toEqual(['甲:甲']);
});

test.each([
  ['does not know when a folder was made', 0n],
  ['knows it only to the hundredth of a second', 1_800_000_000_120_000_000n],
])('on a disk that %s, books are known by their names, and a new one has no past', (_, birthtimeNs) => {
  const stat = vi.mocked(statSync).mockImplementation((path) => {
    if (!existsSync(path)) throw new Error('ENOENT');
    return { ino: 12n, birthtimeNs } as never;
  });
  for (const [from, to] of [
    ['甲', '丙'],
    ['丙', '丁'],
  ] as const) {
    remove(from);
    write(to);
    expect(look()).toEqual(['乙:乙']);
  }
  // The program makes a book, the writer writes in it, deletes it, and makes another one.
  for (const _ of ['first', 'second']) {
    new MovedBooks(userData, new AppSettingsStore(join(userData, 'settings.json'))).setAside([at('丁')], records);
    expect(look()).toEqual(['乙:乙']);
    for (const store of stores) store.set(at('丁'), '《丁》');
  }
  // The same disk, with another letter.
  renameSync(join(folder, '书库'), join(folder, '盘'));
  expect(look('盘', join(folder, '书库'))).toEqual(['丁:丁', '乙:乙']);
  stat.mockRestore();
});
