import { cpSync, existsSync, mkdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../tests/temporary-folder';
import { MovedBooks } from './moved-books';

vi.mock('node:fs', { spy: true });

let folder: string;
const at = (...names: string[]) => names.map((name) => join(folder, name));
/** What is found by a program that has just started. */
const find = (names: string[], goneVault?: string) =>
  new MovedBooks(join(folder, 'book-folders.json'))
    .find(at(...names), goneVault)
    .map(({ from, to }) => `${from.slice(folder.length + 1)}→${to.slice(folder.length + 1)}`);

beforeEach(() => {
  folder = temporaryFolder();
  for (const book of at('甲', '乙', '丙')) mkdirSync(book);
  expect(find(['甲', '乙', '丙'])).toEqual([]);
});
const move = (from: string, to: string) => renameSync(...(at(from, to) as [string, string]));

test('a moved book is found once, and a copy is another book', () => {
  move('甲', '丁');
  cpSync(join(folder, '丁'), join(folder, '副本'), { recursive: true });
  expect(find(['丁', '乙', '丙', '副本'])).toEqual(['甲→丁']);
  expect(find(['丁', '乙', '丙', '副本'])).toEqual([]);
});

test('a new draft takes the name of the old one, which gets another', () => {
  move('甲', '旧稿');
  move('乙', '甲');
  expect(find(['甲', '丙', '旧稿'])).toEqual(['甲→旧稿', '乙→甲']);
});

test('two books change their names', () => {
  move('甲', '丁');
  move('乙', '甲');
  move('丁', '乙');
  expect(find(['甲', '乙', '丙'])).toEqual(['乙→乙~', '甲→乙', '乙~→甲']);
});

test('a backup that was put in the place of a book has its past', () => {
  move('甲', '坏了');
  mkdirSync(join(folder, '甲'));
  expect(find(['甲', '乙', '丙', '坏了'])).toEqual([]);
  expect(find(['甲', '乙', '丙', '坏了'])).toEqual([]);
});

test('the books of a vault that came from another computer are known by their names', () => {
  for (const book of at('新/甲', '新/丁')) mkdirSync(book, { recursive: true });
  rmSync(join(folder, '甲'), { recursive: true });
  expect(find(['乙', '丙', '新/甲', '新/丁'], folder)).toEqual(['甲→新/甲', '丁→新/丁']);
});

test('on a disk that does not know when a folder was made, a new book does not get the past of a deleted one', () => {
  const stat = vi.mocked(statSync).mockImplementation((path) => {
    if (!existsSync(path)) throw new Error('ENOENT');
    return { ino: 12n, birthtimeNs: 0n } as never;
  });
  for (const [from, to] of [
    ['甲', '丁'],
    ['丁', '戊'],
  ] as const) {
    rmSync(join(folder, from), { recursive: true });
    mkdirSync(join(folder, to));
    expect(find([to])).toEqual([]);
  }
  stat.mockRestore();
});
