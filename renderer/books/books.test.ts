import { expect, test } from 'vitest';
import { cardMenuPosition } from './card-menu-position';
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

const viewport = { width: 1000, height: 700 };
test.each([
  ['below its button', { top: 300, bottom: 320, right: 500 }, { left: 296, top: 324 }],
  ['above it near the bottom', { top: 500, bottom: 520, right: 500 }, { left: 296, bottom: 204 }],
  ['below it where there is no room above either', { top: 200, bottom: 690, right: 500 }, { left: 296, top: 694 }],
  ['inside the window at its right edge', { top: 0, bottom: 20, right: 1004 }, { left: 788, top: 24 }],
  ['inside the window at its left edge', { top: 0, bottom: 20, right: 60 }, { left: 8, top: 24 }],
])("a card's menu opens %s", (_, button, position) => {
  expect(cardMenuPosition(button, viewport)).toEqual({ width: 204, ...position });
});
