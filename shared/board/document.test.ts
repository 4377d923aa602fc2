import { expect, test } from 'vitest';
import { normalizeCardColor } from '../card-color';
import { createEmptyBoard, validateBoardV3 } from './document';

const position = { x: 1, y: 2 };
const size = { width: 10, height: 20 };
const page = (content: object = {}) => ({
  id: 'p',
  name: '页',
  edgeStyle: 'smooth',
  frames: [],
  placements: [],
  edges: [],
  ...content,
});
const board = (...pages: object[]) => ({ version: 3, updatedAt: 'x', activePageId: 'p', pages });
const placement = (id: string) => ({ id, cardId: 'c', position });

test('a board keeps what it knows and loses edges without both ends', () => {
  const edge = (id: string, source: string, target: string) => ({ id, source, target, label: '' });
  const frame = { id: 'a', title: '框', color: 'blue', position, size };
  const checked = validateBoardV3(
    board(
      page({
        showPacingGuides: true,
        frames: [{ ...frame, stray: 1 }],
        placements: [placement('a'), { ...placement('b'), size }],
        edges: [edge('1', 'a', 'b'), edge('1', 'b', 'a'), edge('2', 'a', 'gone')],
      }),
    ),
  );
  expect(JSON.stringify(checked)).toBe(
    JSON.stringify(
      board(
        page({
          frames: [frame],
          placements: [placement('a'), { ...placement('b'), size }],
          edges: [edge('1', 'a', 'b')],
        }),
      ),
    ),
  );
  expect(validateBoardV3(createEmptyBoard())).toMatchObject({
    activePageId: 'page-main',
    pages: [{ name: '主故事线' }],
  });
});

test.each([
  [[], 'board.json root must be an object'],
  [{ version: 4 }, 'board.json version must be 3'],
  [board(), 'pages must be a non-empty array'],
  [board(page(), page()), 'Duplicate page id: p'],
  [{ ...board(page()), activePageId: 'q' }, 'activePageId not found in pages: q'],
  [board(page({ edgeStyle: 'x', frames: 1 })), "pages[0].edgeStyle must be 'polyline' or 'smooth'"],
  [board(page({ edges: undefined })), 'pages[0].frames, placements, and edges must be arrays'],
  [board(page({ frames: [{ position, color: 'red' }] })), 'pages[0].frames[0].color must be a valid BookCardColor'],
  [board(page({ frames: [{ id: 'f', position }] })), 'pages[0].frames[0].title must be a non-empty string'],
  [board(page({ frames: [{ id: 'f', title: 't', position }] })), 'pages[0].frames[0].size must be an object'],
  [
    board(page({ placements: [{ position, size: { ...size, width: 0 } }] })),
    'pages[0].placements[0].size dimensions must be > 0',
  ],
  [board(page({ placements: [placement('a'), placement('a')] })), 'pages[0] duplicate placement id: a'],
  [board(page({ edges: [{ dashed: 1 }] })), 'pages[0].edges[0].dashed must be boolean'],
  [board(page({ edges: [{ id: 'e', source: 'a', target: 'b', label: 1 }] })), 'edges[0].label must be a valid string'],
])('%j fails: %s', (input, message) => {
  const error = { name: 'BookConfigValidationError', code: 'INVALID_BOARD_SCHEMA', message };
  expect(() => validateBoardV3(input)).toThrow(expect.objectContaining(error));
});

test.each([
  ['gray', 'gray'],
  [' Mint ', 'green'],
  ['red', 'pink'],
  ['Blue', 'yellow'],
  ['6', 'gray'],
  [6, 'yellow'],
  ['constructor', 'yellow'],
])('the colour %j is %s', (value, color) => expect(normalizeCardColor(value)).toBe(color));
