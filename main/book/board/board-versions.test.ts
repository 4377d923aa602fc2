import { describe, expect, test } from 'vitest';
import { migrateBoard, type OldBoard, validateBoard } from './board-versions';

const at = (x: number, y: number) => ({ x, y });
const card = (id: string, more: object = {}) => ({ id, kind: 'card', title: id, position: at(10, 10), ...more });
const group = (id: string, more: object = {}) => ({ ...card(id, more), kind: 'group', position: at(100, 200) });
const edge = (source: string, target: string) => ({ id: `${source}-${target}`, source, target });

const second = (nodes: object[], edges: object[] = [], scratchpad: object[] = []) =>
  ({
    version: 2,
    updatedAt: 'then',
    activePageId: 'p',
    pages: [{ id: 'p', name: '页', edgeStyle: 'smooth', showPacingGuides: false, presetEnabled: true, nodes, edges }],
    scratchpad,
  }) as unknown as OldBoard;

const first = ({ cards = [], edges = [], series = [], nodes = [], mode = 'custom' }: Record<string, unknown>) =>
  ({
    version: 1,
    updatedAt: 'then',
    storylineBoard: { lanes: [{ id: 'l', name: '线', color: 'rose' }], cards, edges },
    curveChart: { yMin: 0, yMax: 10, series },
    outlineTree: { mode, nodes },
  }) as unknown as OldBoard;

describe('a board of nested nodes', () => {
  test('becomes frames and cards at their place on the page', () => {
    const { board, migratedCards } = migrateBoard(
      second([group('g', { color: 'sky' }), card('a', { parentId: 'g', summary: '雨', linkedRelPath: '大纲/雨.md' })]),
      [],
    );
    expect(board.pages).toEqual([
      {
        id: 'p',
        name: '页',
        edgeStyle: 'smooth',
        frames: [{ id: 'g', title: 'g', color: 'blue', position: at(100, 200), size: { width: 420, height: 260 } }],
        placements: [{ id: 'a', cardId: 'a', position: at(110, 210) }],
        edges: [],
      },
    ]);
    expect(migratedCards).toEqual([
      {
        id: 'a',
        title: 'a',
        content: '雨',
        color: 'yellow',
        tags: [],
        origin: { kind: 'doc-whole', relPath: '大纲/雨.md' },
        createdAt: 'then',
        updatedAt: 'then',
      },
    ]);
  });

  test('gives a group with edges a card for them, and no other node loses its own', () => {
    const nodes = [group('g'), card('g-note'), card('a')];
    const [page] = migrateBoard(second(nodes, [edge('g', 'a'), edge('g-note', 'a')]), []).board.pages;
    expect(page?.placements.map(({ id, position }) => [id, position])).toEqual([
      ['g-note', at(116, 244)],
      ['g-note-2', at(10, 10)],
      ['a', at(10, 10)],
    ]);
    expect(page?.edges.map(({ source, target }) => [source, target])).toEqual([
      ['g-note', 'a'],
      ['g-note-2', 'a'],
    ]);
  });

  test('makes no card twice, however often it is migrated', () => {
    const title = `${'长'.repeat(159)} ${'长'.repeat(40)}`;
    const old = second(
      [card('a', { title, summary: '细' }), card('b')],
      [],
      [
        { id: 'a', title: '另一张' },
        { id: 'c', title: 'c' },
      ],
    );
    const taken = { ...migrateBoard(old, []).migratedCards[1]!, title: '别的' };
    const { migratedCards } = migrateBoard(old, [taken]);
    expect(migratedCards.map(({ id }) => id)).toEqual(['a', 'b-2', 'a-2', 'c']);
    expect(migratedCards[0]).toMatchObject({ title: '长'.repeat(159), content: `${title}\n\n细` });
    expect(migrateBoard(old, [taken, ...migratedCards]).migratedCards).toEqual([]);
  });

  test.each([
    [[card('a', { parentId: 'x' })], 'pages[0] parentId not found: x'],
    [[card('a', { parentId: 'b' }), card('b')], 'pages[0] parentId b must refer to a group node'],
    [[group('a', { parentId: 'b' }), group('b', { parentId: 'a' })], 'pages[0] cyclic parentId detected at a'],
    [
      [
        group('1'),
        group('2', { parentId: '1' }),
        group('3', { parentId: '2' }),
        card('c', { parentId: '3' }),
        group('4', { parentId: '3' }),
      ],
      'pages[0] nesting depth 4 exceeds maximum 3',
    ],
    [[card('a', { collapsed: 1 })], 'nodes[0].collapsed must be boolean'],
    [[card('a'), card('a')], 'pages[0] duplicate node id: a'],
  ])('%j fails: %s', (nodes, message) => expect(() => validateBoard(second(nodes))).toThrow(message));
});

describe('a board of lanes and curves', () => {
  test('keeps connected cards on the page and the others in the card box', () => {
    const cards = [card('lone'), card('a', { laneId: 'l' }), card('a'), card('b')];
    const { board, migratedCards } = migrateBoard(first({ cards, edges: [edge('a', 'b'), edge('a', 'gone')] }), []);
    expect(board.pages[0]).toMatchObject({
      id: 'page-main',
      name: '主故事线',
      placements: [{ id: 'a' }, { id: 'a-2' }, { id: 'b' }],
      edges: [{ id: 'a-b', source: 'a', target: 'b' }],
    });
    expect(migratedCards.map(({ id, color }) => [id, color])).toEqual([
      ['a', 'pink'],
      ['a-2', 'yellow'],
      ['b', 'yellow'],
      ['lone', 'yellow'],
    ]);
  });

  test('draws each curve on a page of its own', () => {
    const point = (id: string, order: number, value: number) => ({ id, order, value, label: id });
    const points = [point('c', 3, 99), point('a', 1, 10), point('b', 2, 0)];
    const series = { id: 's', name: '节奏', color: 'red', visible: false, points };
    const { pages } = validateBoard(first({ series: [series, { ...series, points: [] }, series] }));
    expect(pages.map(({ id }) => id)).toEqual(['page-main', 'page-curve-s', 'page-curve-s-2']);
    expect(pages[1]?.placements.map(({ id, position }) => [id, position])).toEqual([
      ['curve-a', at(80, 60)],
      ['curve-b', at(350, 420)],
      ['curve-c', at(620, 60)],
    ]);
    expect(pages[1]?.edges).toHaveLength(2);
  });

  test('keeps a written outline as cards, without documents that are linked already', () => {
    const link = (id: string, linkedRelPath?: string) => ({ id, parentId: null, title: id, order: 1, linkedRelPath });
    const nodes = [link('1', 'a.md'), link('2', 'b.md'), link('3', 'b.md'), link('4'), { ...link('5'), order: 0 }];
    const board = { cards: [card('a', { linkedRelPath: 'a.md' })], nodes };
    const ids = (mode: string) => migrateBoard(first({ ...board, mode }), []).migratedCards.map(({ id }) => id);
    expect(ids('custom')).toEqual(['a', 'outline-5', 'outline-2', 'outline-4']);
    expect(ids('auto_from_files')).toEqual(['a']);
  });

  test.each([
    [{ ...first({}), curveChart: { yMin: 1, yMax: 1 } }, 'curveChart.yMin must be less than curveChart.yMax'],
    [first({ mode: 'x' }), "outlineTree.mode must be 'auto_from_files' or 'custom'"],
    [first({ cards: [1] }), 'storylineBoard.cards[0] must be an object'],
    [first({ edges: [{ dashed: 1 }] }), 'edges[0].dashed must be boolean'],
    [first({ series: [{ visible: true, points: [1] }] }), 'series[0].id must be a non-empty string'],
    [{ version: 4 }, 'board.json version must be 1, 2, or 3'],
  ])('%j fails: %s', (board, message) => expect(() => validateBoard(board)).toThrow(message));
});
