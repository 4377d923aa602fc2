import { readdirSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { expect, test } from 'vitest';

const pages = resolve(import.meta.dirname, '..');
const sources = (name: RegExp) =>
  readdirSync(pages, { recursive: true, encoding: 'utf8' })
    .filter((file) => name.test(file))
    .map((file) => readFileSync(join(pages, file), 'utf8'))
    .join('\n');

test('a style reads no variable that nothing sets, for its whole line would count for nothing', () => {
  const set = new Set(sources(/\.(css|tsx?)$/).match(/--[\w-]+(?=['"]?:)/g));
  const read = [...sources(/\.css$/).matchAll(/var\((--[\w-]+)/g)].map(([, name]) => name!);
  expect(read.filter((name) => !set.has(name))).toEqual([]);
});
