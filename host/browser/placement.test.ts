import { expect, test, vi } from 'vitest';
import { fitOnScreen } from './placement';

const screen = { width: 1366, height: 768 };
const popout = { width: 820, height: 600 };

test.each([
  ['one with room enough is placed by the system', popout, null, popout],
  [
    'one that is too large keeps its title bar',
    { width: 1400, height: 880 },
    null,
    { width: 1366, height: 728, left: 0, top: 40 },
  ],
  ['the next stands beside the last', popout, { left: 40, top: 60 }, { ...popout, left: 76, top: 96 }],
  ['and begins anew where the screen ends', popout, { left: 40, top: 140 }, { ...popout, left: 0, top: 40 }],
  [
    'one that was there before returns to its place',
    { ...popout, left: 9, top: 20 },
    { left: 0, top: 0 },
    { ...popout, left: 9, top: 20 },
  ],
  ['as far as it is on the screen', { ...popout, left: 900, top: -5 }, null, { ...popout, left: 546, top: 0 }],
])('of new windows, %s', (_, wanted, last, bounds) => {
  expect(fitOnScreen(wanted, screen, last)).toEqual(bounds);
});

test('a window fills a small screen of Windows, where its bounds hold the title bar', () => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  const laptop = { width: 1280, height: 672 };
  expect(fitOnScreen({ width: 1400, height: 880 }, laptop, null)).toEqual({ ...laptop, left: 0, top: 0 });
});
