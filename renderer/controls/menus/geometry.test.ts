import { expect, test } from 'vitest';
import { computeMenuGeometry, placeByButton } from './geometry';

const viewport = { width: 1000, height: 600 };

test.each([
  [
    'opens downwards with room for eight rows',
    { top: 100, bottom: 134, left: 20, width: 200 },
    20,
    { top: 138, left: 20, minWidth: 200, maxHeight: 280 },
  ],
  [
    'opens upwards when there is more room above',
    { top: 500, bottom: 534, left: 20, width: 200 },
    8,
    { bottom: 104, maxHeight: 280 },
  ],
  [
    'stays below when above is no better',
    { top: 10, bottom: 550, left: 20, width: 200 },
    8,
    { top: 554, maxHeight: 110 },
  ],
  ['moves left at the right edge', { top: 100, bottom: 134, left: 950, width: 60 }, 1, { left: 860, minWidth: 132 }],
])('%s', (_, trigger, options, expected) => {
  expect(computeMenuGeometry(trigger, options, viewport)).toMatchObject(expected);
});

test.each([
  ['below its button', { top: 300, bottom: 320, right: 500 }, { left: 296, top: 324 }],
  ['above it near the bottom', { top: 500, bottom: 520, right: 500 }, { left: 296, bottom: 204 }],
  ['below it where there is no room above either', { top: 200, bottom: 690, right: 500 }, { left: 296, top: 694 }],
  ['inside the window at its right edge', { top: 0, bottom: 20, right: 1004 }, { left: 788, top: 24 }],
  ['inside the window at its left edge', { top: 0, bottom: 20, right: 60 }, { left: 8, top: 24 }],
])('the menu of a button opens %s', (_, button, position) => {
  expect(placeByButton({ width: 204, height: 264 })(button, { width: 1000, height: 700 })).toEqual({
    width: 204,
    ...position,
  });
});
