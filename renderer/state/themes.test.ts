import { expect, test } from 'vitest';
import { THEME_MODES } from '#shared/themes';
import { getThemeCardSpec, THEME_CATALOG } from './themes';

test('every theme has its card, in the order of the settings', () =>
  expect(THEME_CATALOG.map(({ id }) => id)).toEqual(THEME_MODES));

test.each([
  ['dark', '暗夜岫檀铃'],
  ['unknown', '岫檀铃蓝'],
  [undefined, '岫檀铃蓝'],
])('the card of %s', (theme, label) => expect(getThemeCardSpec(theme).label).toBe(label));
