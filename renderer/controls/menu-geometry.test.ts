import { expect, test } from 'vitest';
import { computeMenuGeometry } from './menu-geometry';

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
