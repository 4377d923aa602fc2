import { expect, test } from 'vitest';
import { resolveDefaultCoverPreset } from './cover-presets';
import { connectorKindShortLabel, formatNetWordCount, getPathBaseName } from './labels';

test.each([
  [' POSTER-07 ', 0, 'poster-07'],
  ['poster-99', 13, 'poster-06'],
  [undefined, -1, 'poster-08'],
  [undefined, 2.9, 'poster-03'],
  [null, Number.NaN, 'poster-01'],
  [undefined, undefined, 'poster-01'],
])('a book with the preset %j and the colour %j wears %s', (preset, color, id) => {
  expect(resolveDefaultCoverPreset(preset, color).id).toBe(id);
});

test.each([
  [0, '0 字'],
  [9999, '9,999 字'],
  [10_000, '1.0 万字'],
  [12_345, '1.2 万字'],
  [99_999, '10.0 万字'],
])('%i words read "%s"', (words, text) => {
  expect(formatNetWordCount(words)).toBe(text);
});

test.each([
  ['C:\\书库\\退潮以后\\', '退潮以后'],
  ['/home/写作//海/', '海'],
  ['/', '/'],
])('the last name of %s is %s', (path, name) => {
  expect(getPathBaseName(path)).toBe(name);
});

test('a local source is called by what it holds', () => {
  expect(connectorKindShortLabel({ kind: 'local-data', rootType: 'sqlite-file' })).toBe('SQLite');
  expect(connectorKindShortLabel({ kind: 'local-data' })).toBe('本地目录');
});
