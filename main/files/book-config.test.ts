import { mkdirSync, readdirSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../../tests/temporary-folder';
import { readBookConfigJson, resolveBookConfigFile, writeBookConfigJson } from './book-config';
import type { RealPath } from './paths';

let book: RealPath;
beforeEach(() => {
  book = temporaryFolder();
});

test('a configuration file is written as JSON, and the answer tells what changed', () => {
  const write = (value: object) => writeBookConfigJson(book, 'cards.json', '.quilvane/cards.json', value);
  expect(readBookConfigJson(book, 'cards.json')).toBeUndefined();
  expect(write({ a: 1 })).toMatchObject({ existedBefore: false, beforeContent: '', addedLines: 3, removedLines: 0 });
  expect(write({ a: 2 })).toMatchObject({
    relPath: '.quilvane/cards.json',
    existedBefore: true,
    beforeContent: '{\n  "a": 1\n}\n',
    afterContent: '{\n  "a": 2\n}\n',
    addedLines: 1,
    removedLines: 1,
  });
  const changedLater = { a: 3 };
  const third = write(changedLater);
  changedLater.a = 4;
  expect(third.afterContent).toBe('{\n  "a": 3\n}\n');
  expect(readBookConfigJson(book, 'cards.json')).toEqual({ a: 3 });
  expect(readdirSync(join(book, '.quilvane'))).toEqual(['cards.json']);
  writeFileSync(join(book, '.quilvane/cards.json'), '\uFEFF{"a": 5}');
  expect(readBookConfigJson(book, 'cards.json')).toEqual({ a: 5 });

  expect(() => resolveBookConfigFile(book, 'cover.png')).toThrow('禁止访问隐藏目录或系统目录');
  writeFileSync(join(book, '.quilvane/order.json'), '{');
  expect(() => readBookConfigJson(book, 'order.json')).toThrow(
    expect.objectContaining({ code: 'INVALID_JSON', message: 'order.json 不是合法的 JSON' }),
  );
  mkdirSync(join(book, '.quilvane/board.json'));
  expect(() => writeBookConfigJson(book, 'board.json', '.quilvane/board.json', {})).toThrow(
    '目标路径不是文件: .quilvane/board.json',
  );
});

test('a configuration file that would hold up everybody is not read', () => {
  mkdirSync(join(book, '.quilvane'));
  for (const [text, size] of [
    ['', 300 * 1024 * 1024],
    ['['.repeat(3_000_000), 3_000_000],
  ] as const) {
    writeFileSync(join(book, '.quilvane/cards.json'), text);
    truncateSync(join(book, '.quilvane/cards.json'), size);
    expect(() => readBookConfigJson(book, 'cards.json')).toThrow(expect.objectContaining({ code: 'FILE_TOO_LARGE' }));
  }
});

test('a change that would make a configuration file too large to be read leaves it as it was', () => {
  const write = (text: string) => writeBookConfigJson(book, 'cards.json', '.quilvane/cards.json', { text });
  write('一');
  expect(() => write('字'.repeat(6_000_000))).toThrow('文件过大，超出读取限制: .quilvane/cards.json');
  expect(readBookConfigJson(book, 'cards.json')).toEqual({ text: '一' });
});
