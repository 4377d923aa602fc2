import { expect, test } from 'vitest';
import { THEME_MODES } from '#shared/themes';
import { detectIsMacPlatform, getThemeCardSpec, THEME_CATALOG } from './themes';

test('every theme has its card, in the order of the settings', () =>
  expect(THEME_CATALOG.map(({ id }) => id)).toEqual(THEME_MODES));

test.each([
  ['dark', '暗夜岫檀铃'],
  ['unknown', '岫檀铃蓝'],
  [undefined, '岫檀铃蓝'],
])('the card of %s', (theme, label) => expect(getThemeCardSpec(theme).label).toBe(label));

test.each([
  ['MacIntel', '', true],
  ['', 'Mozilla/5.0 (iPhone; CPU iPhone OS 17_0)', true],
  ['Win32', 'something about a Mac', false],
  ['', '', false],
])('platform %j with user agent %j', (platform, userAgent, mac) =>
  expect(detectIsMacPlatform({ platform, userAgent })).toBe(mac),
);
