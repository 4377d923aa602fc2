import { expect, test } from 'vitest';
import {
  computeCardPosition,
  computeCursorContextMenuPosition,
  computeFloatingBarPosition,
  computePopoverGeometry,
} from './floating-places';

const WINDOW = { width: 1000, height: 800 };
const BAR = { width: 240, height: 340 };
const lines = (top: number, bottom: number) => ({ left: 300, right: 500, top, bottom });

test.each([
  ['below pointer and selection', lines(100, 148), { x: 400, y: 120 }, { left: 280, top: 156 }],
  ['beside the pointer when the selection is high', lines(100, 149), { x: 400, y: 120 }, { left: 280, top: 128 }],
  ['above both when there is no room below', lines(600, 640), { x: 400, y: 620 }, { left: 280, top: 252 }],
  ['above the pointer in a high selection', lines(0, 790), { x: 10, y: 600 }, { left: 12, top: 252 }],
])('the menu of a selection lies %s', (_, selection, pointer, place) => {
  expect(computeFloatingBarPosition(selection, pointer, BAR, WINDOW)).toEqual(place);
});

test('menus and cards stay inside the window', () => {
  const size = { width: 320, height: 200 };
  expect(computeCursorContextMenuPosition({ x: 990, y: 4 }, size, WINDOW)).toEqual({ left: 668, top: 12 });
  const atCorner = { left: 900, right: 940, top: 700, bottom: 730 };
  expect(computeCardPosition(atCorner, size, WINDOW)).toEqual({ left: 668, top: 492 });
  expect(computePopoverGeometry(atCorner, size, WINDOW)).toEqual({ left: 672, top: 494 });
  expect(computePopoverGeometry(lines(80, 104), size, WINDOW)).toEqual({ left: 300, top: 110 });
});
