/*
 * Checks the storyline export without a canvas: the order of cards, the course of the sparkline,
 * the Markdown text and the summary card. Two helpers turn short literals into placements and
 * edges. Each placement has the same id as its card, so a sorted result can be read as a word such
 * as "BAC".
 */
import { expect, test } from 'vitest';
import type { CanvasPage } from '#shared/records/board';
import type { BookCard } from '#shared/records/cards';
import {
  buildExportedStorylineCard,
  buildMarkdownFromStorylineSelection,
  buildStorylineSparklinePoints,
  sortPlacementsTopologically,
} from './storyline-export';

/** Cards by their names at their places, and lines like "AB" from A to B. */
const place = (places: Record<string, [x: number, y: number]>) =>
  Object.entries(places).map(([id, [x, y]]) => ({ id, cardId: id, position: { x, y } }));
/**
 * An empty string still gives one edge, with both ends undefined. The sort skips it, as no
 * placement has that id.
 */
const join = (lines: string) =>
  lines.split(' ').map((line, at) => ({ id: `${at}`, source: line[0]!, target: line[1]! }));

// In the ring "AB BA CA", C has nothing before it and goes first. That leaves A and B with one
// each, and A wins by lying further left: CAB.
test.each([
  ['the place decides, first from left to right, then downwards', { A: [0, 300], B: [0, 100], C: [200, 0] }, '', 'BAC'],
  ['lines come before places', { A: [900, 0], B: [500, 0], C: [0, 0] }, 'AB BC', 'ABC'],
  ['a free card goes in between by its place', { A: [0, 0], B: [500, 0], C: [200, 0] }, 'AB', 'ACB'],
  ['a ring is entered where a line leads into it', { A: [0, 0], B: [100, 0], C: [500, 0] }, 'AB BA CA', 'CAB'],
  ['a ring without an entry begins at the left', { A: [200, 0], B: [0, 0], C: [100, 0] }, 'AB BC CA', 'BCA'],
  [
    'lines to itself, to cards elsewhere and said twice change nothing',
    { A: [0, 0], B: [9, 0] },
    'AA BX XA AB AB',
    'AB',
  ],
] as const)('%s', (_, places, lines, order) => {
  const sorted = sortPlacementsTopologically(place(places as never), join(lines));
  expect(sorted.map(({ id }) => id).join('')).toBe(order);
});

// y grows downwards, so the largest height becomes 0. For 0, 100, 50 the span is 100, which gives
// 1, 0 and 0.5. Equal heights have no span to divide by and lie at 0.5.
test.each([
  [[7], [[0.5, 0.5]]],
  [
    [3, 3],
    [
      [0, 0.5],
      [1, 0.5],
    ],
  ],
  [
    [0, 100, 50],
    [
      [0, 1],
      [0.5, 0],
      [1, 0.5],
    ],
  ],
  [
    [0, 0, 0, 9],
    [
      [0, 1],
      [0.333, 1],
      [0.667, 1],
      [1, 0],
    ],
  ],
])('cards at the heights %j are drawn as the course %j', (heights, course) => {
  const places = Object.fromEntries(heights.map((y, at) => [`${at}`, [at, y] as [number, number]]));
  expect(buildStorylineSparklinePoints(place(places)).map(({ x, y }) => [x, y])).toEqual(course);
});

/**
 * The placements are listed out of order on purpose of the test: with no edges, x alone must bring
 * A before B.
 */
const page: CanvasPage = {
  id: 'p',
  name: '第一卷',
  edgeStyle: 'polyline',
  frames: [],
  placements: place({ B: [100, 0], A: [0, 0], C: [200, 0] }),
  edges: [],
};
const card = (id: string, title: string, content: string) => ({ id, title, content }) as BookCard;
/**
 * C has no card here and must get the placeholder title. B has a blank body, so only its heading
 * is left.
 */
const cardsById = new Map([
  ['A', card('A', ' 出发 ', '　　天亮了。\r\n\r\n船走了。\n')],
  ['B', card('B', '遇袭', ' \n')],
]);

test('a page or a selection is one text with a section for each card', () => {
  expect(buildMarkdownFromStorylineSelection({ page, cardsById })).toEqual({
    title: '第一卷（剧情汇总）',
    content: '### 1. 出发\n\n天亮了。\n\n船走了。\n\n### 2. 遇袭\n\n### 3. 未命名卡片',
  });
  const titleOf = (...selectedPlacementIds: string[]) =>
    buildMarkdownFromStorylineSelection({ page, cardsById, selectedPlacementIds })?.title;
  // Selected as B, A, the title still follows the story. An unknown id selects nothing, so the
  // result is null and its title undefined.
  expect([titleOf('B'), titleOf('B', 'A'), titleOf('gone')]).toEqual(['遇袭', '出发 → 遇袭', undefined]);
  expect(buildMarkdownFromStorylineSelection({ page: { ...page, placements: [] }, cardsById })).toBeNull();
});

test('a summary knows its cards in the order of the story', () => {
  const summary = buildExportedStorylineCard({ page, cardsById, selectedPlacementIds: ['B', 'A'] });
  expect(summary).toMatchObject({
    color: 'blue',
    tags: [],
    origin: { pageId: 'p', pageName: '第一卷', nodeIds: ['A', 'B'] },
  });
  expect(summary).not.toHaveProperty('id');
});
