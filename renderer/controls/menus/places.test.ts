import { expect, test } from 'vitest';
import { atPointer, beside, besideSelection, besideText, type Placing } from './places';

const viewport = { width: 1000, height: 600 };
const list = { width: 200, height: 280 };
const button = (top: number, left = 20) => ({ top, bottom: top + 34, left, right: left + 60 });
const text = (top: number, bottom: number) => ({ top, bottom, left: 300, right: 500 });
const nowhere = text(0, 0);

test.each<[string, Placing, typeof nowhere, object]>([
  ['below its button', beside(), button(100), { left: 20, top: 138, room: 454 }],
  ['above where there is more room', beside(), button(500), { left: 20, bottom: 104, room: 488 }],
  ['below when above is no better, and then it is lower', beside(), button(270), { left: 20, top: 308, room: 284 }],
  ['above where it fits, when that is preferred', beside({ isAbove: true }), button(300), { left: 20, bottom: 304 }],
  ['below all the same when it only fits there', beside({ isAbove: true }), button(60), { left: 20, top: 98 }],
  ['in line with the right edge', beside({ gap: 6, isRight: true }), button(0, 800), { left: 660, top: 40 }],
  ['inside the window at its right edge', beside(), button(0, 950), { left: 792 }],
  ['inside the window at its left edge', beside({ isRight: true }), button(0), { left: 8 }],
  ['below a part of the text', besideText(text(100, 130)), nowhere, { left: 300, top: 138 }],
  ['over it when it fits nowhere', besideText(text(290, 300)), nowhere, { left: 300, top: 308 }],
  [
    'below selection and pointer',
    besideSelection(text(100, 148), { x: 400, y: 120 }),
    nowhere,
    { left: 300, top: 156 },
  ],
  ['beside the pointer in a high one', besideSelection(text(100, 149), { x: 400, y: 120 }), nowhere, { top: 128 }],
  ['above the pointer', besideSelection(text(0, 590), { x: 400, y: 500 }), nowhere, { left: 300, bottom: 108 }],
  ['above both', besideSelection(text(500, 540), { x: 9, y: 520 }), nowhere, { left: 12, bottom: 108 }],
  [
    'below the handles of what a finger has marked',
    besideSelection(text(100, 130), { x: 400, y: 110, isByFinger: true }),
    nowhere,
    { top: 182 },
  ],
  ['at the pointer', atPointer({ x: 30, y: 40 }), nowhere, { left: 30, top: 40 }],
  ['near the pointer in a corner', atPointer({ x: 990, y: 590 }), nowhere, { left: 788, top: 308 }],
])('it lies %s', (_, place, near, expected) => {
  expect(place(near, list, viewport)).toMatchObject(expected);
});
