/*
 * Checks the rules of the board as plain functions, without drawing anything: frames and sides,
 * the graph for the canvas, the order and export of a story, the import of an outline, and the
 * short texts on cards. Small builders make placements, cards, pages and edges with defaults, so
 * that each test names just the fields it is about.
 */
import { describe, expect, test } from 'vitest';
import type { CanvasPage, CardPlacement, OutlinePresetNode } from '#shared/records/board';
import type { BookCard, CardInput } from '#shared/records/cards';
import { extractDocSummarySnippet } from './doc-summary';
import { buildStoryFlowGraph, mergeSyncedStoryFlowNodes, resolveDirectionalHandles } from './flow-graph';
import { computeBoundingFrameForPlacements, isPlacementCenterInsideFrame } from './geometry';
import { cardsOfOutline, layOutOutline } from './outline-import';
import { projectSparklinePoints } from './sticky-card-footer';
import { buildExportedStorylineCard, sortPlacementsTopologically } from './storyline-export';

/**
 * The id serves as the card's id too, so a placement called a finds the card a in a map.
 */
const at = (x: number, y: number, id = `pl-${x}-${y}`): CardPlacement => ({ id, cardId: id, position: { x, y } });
const card = (id: string, fields: Partial<BookCard> = {}): BookCard => ({
  id,
  title: id,
  content: '',
  color: 'yellow',
  tags: [],
  origin: { kind: 'manual' },
  createdAt: '',
  updatedAt: '',
  ...fields,
});
const page = (fields: Partial<CanvasPage>): CanvasPage => ({
  id: 'page-1',
  name: '第一卷',
  edgeStyle: 'polyline',
  frames: [],
  placements: [],
  edges: [],
  ...fields,
});
/**
 * The id is made of both ends, which lets a test name a line as a-b.
 */
const edge = (source: string, target: string) => ({ id: `${source}-${target}`, source, target });

// The first frame begins 28 to the left of the card and 46 above it; the larger space on top is
// for the title.
test('a frame around cards has room for its title, and a least size', () => {
  expect(computeBoundingFrameForPlacements([at(100, 100)])).toEqual({
    position: { x: 72, y: 54 },
    size: { width: 244, height: 242 },
  });
  // A width of 150 with the side margins would stay below 240, so the least width applies.
  const small = { ...at(0, 0), size: { width: 150, height: 120 } };
  expect(computeBoundingFrameForPlacements([small]).size).toEqual({ width: 240, height: 190 });
  // The second card lies 300 further right and 20 lower, and the frame grows from 244 by 242 to
  // 544 by 262.
  expect(computeBoundingFrameForPlacements([at(100, 100), at(400, 120)])).toEqual({
    position: { x: 72, y: 54 },
    size: { width: 544, height: 262 },
  });
});

// A card is 188 wide here, so its middle is 94 from its left edge. At 446 that gives 540, exactly
// the right border of 100 + 440, which still counts; at 447 it is outside.
test('a card lies in a frame with its middle, also on the border', () => {
  const frame = { position: { x: 100, y: 100 }, size: { width: 440, height: 280 } };
  expect(
    [at(150, 150), at(446, 100), at(447, 100), at(500, 300)].map((each) => isPlacementCenterInsideFrame(each, frame)),
  ).toEqual([true, true, false, false]);
});

test('a line leaves and enters at the sides that face each other', () => {
  // Lists the side where the line leaves the first card, then the side where it enters the second.
  const sides = (x: number, y: number) => Object.values(resolveDirectionalHandles(at(0, 0), at(x, y)));
  // The larger distance decides between the axes. When both are equal, as with 200 and 200 or two
  // cards in one place, the line runs from right to left side.
  expect([sides(300, 0), sides(-300, 10), sides(10, 300), sides(0, -300), sides(200, 200), sides(0, 0)]).toEqual([
    ['right', 'left'],
    ['left', 'right'],
    ['bottom', 'top'],
    ['top', 'bottom'],
    ['right', 'left'],
    ['right', 'left'],
  ]);
});

describe('the canvas', () => {
  // The card a is linked to a document that is open and has a summary, but is not in the set of
  // known documents.
  const context = {
    cardsById: new Map([['a', card('a', { origin: { kind: 'doc-whole', relPath: '正文/一.md' } })]]),
    documents: new Set(['正文/二.md']),
    activeDocument: '正文/一.md',
    summariesByRelPath: { '正文/一.md': '他来了' },
    inlineEditPlacementId: null,
    editingEdgeId: null,
  };
  const draw = (placements: CardPlacement[]) => buildStoryFlowGraph(page({ placements }), context).nodes;

  test('knows what became of the document of a card', () => {
    const nodes = draw([at(0, 0, 'a'), at(300, 0, 'b')]);
    // The link is broken because the set has other documents but not this one.
    expect(nodes[0]!.data).toMatchObject({ docPreview: '他来了', isBrokenLink: true, isActiveFile: true });
    // No card called b is in the map: the node is still drawn, without a card, and is not taken
    // for a broken link.
    expect(nodes[1]!.data).toMatchObject({ card: null, isBrokenLink: false });
    // An empty set means that the documents are not known yet, so no link is called broken.
    const unknownTree = buildStoryFlowGraph(page({ placements: [at(0, 0, 'a')] }), {
      ...context,
      documents: new Set(),
    });
    expect(unknownTree.nodes[0]!.data).toMatchObject({ isBrokenLink: false });
  });

  // The second line ends at something that is not a placement on the page, and is dropped.
  test('draws lines between cards only', () => {
    const edges = [edge('a', 'b'), edge('a', 'frame-1')];
    const drawn = buildStoryFlowGraph(page({ placements: [at(0, 0, 'a'), at(300, 0, 'b')], edges }), context).edges;
    expect(drawn.map(({ id }) => id)).toEqual(['a-b']);
  });

  test('draws again only what has changed, and leaves alone what is in the hand', () => {
    const live = draw([at(0, 0, 'a'), at(300, 0, 'b'), at(600, 0, 'c')]);
    // Stands for a card that the user has selected and is dragging.
    live[1] = { ...live[1]!, position: { x: 350, y: 20 }, selected: true };
    const next = draw([at(0, 0, 'a'), at(300, 0, 'b'), at(600, 50, 'c')]);
    const merged = mergeSyncedStoryFlowNodes(live, next, new Set(['b']));
    // Card a is unchanged and b is held, so both keep their node object; c has moved from 0 to 50
    // and gets a new one.
    expect(merged.map((node, index) => node === live[index])).toEqual([true, true, false]);
    // Once b is let go, it takes its place from the page but keeps its selection, which only the
    // live node knows.
    expect(mergeSyncedStoryFlowNodes(merged, next, new Set())[1]).toMatchObject({
      position: { x: 300, y: 0 },
      selected: true,
    });
    // With nothing to change, the very same array comes back, not just an equal one.
    expect(mergeSyncedStoryFlowNodes(merged, next, new Set(['b']))).toBe(merged);
  });
});

describe('the order of a story', () => {
  const order = (placements: CardPlacement[], edges: [string, string][]) =>
    sortPlacementsTopologically(
      placements,
      edges.map(([source, target]) => edge(source, target)),
    )
      .map(({ id }) => id)
      .join('');
  // From left to right the places are a, c, b, so an order by place differs from the order of the
  // letters.
  const [a, b, c] = [at(0, 0, 'a'), at(500, 0, 'b'), at(200, 0, 'c')];
  // Cards that no line holds back are taken from left to right. With a line from a to b, c at 200
  // is free and comes before b at 500. In a circle no card is free, so the leftmost one opens it,
  // but not before c, which leads into it, has had its turn.
  test.each<[string, CardPlacement[], [string, string][], string]>([
    ['without lines it is the place', [b, c, a], [], 'acb'],
    ['a free card comes between', [a, b, c], [['a', 'b']], 'acb'],
    [
      'lines win over places',
      [a, b, c],
      [
        ['b', 'c'],
        ['c', 'a'],
      ],
      'bca',
    ],
    [
      'a circle begins behind what leads into it',
      [a, b, c],
      [
        ['a', 'b'],
        ['b', 'a'],
        ['c', 'a'],
      ],
      'cab',
    ],
    [
      'a full circle begins at the left',
      [b, a, c],
      [
        ['a', 'b'],
        ['b', 'c'],
        ['c', 'a'],
      ],
      'abc',
    ],
    [
      'lines to elsewhere and to itself do not count',
      [a, b],
      [
        ['a', 'a'],
        ['x', 'a'],
        ['a', 'b'],
        ['a', 'b'],
      ],
      'ab',
    ],
  ])('%s', (_, placements, edges, expected) => expect(order(placements, edges)).toBe(expected));

  test('a page and a selection are summed up under their own titles', () => {
    // The line puts b before a although a lies further left. Nothing leads to x, but it lies
    // furthest right and comes last; it has no card and gets the title for unnamed ones.
    const story = page({ placements: [at(0, 0, 'a'), at(300, 50, 'b'), at(600, 100, 'x')], edges: [edge('b', 'a')] });
    const cardsById = new Map([
      ['a', card('a', { title: '遇袭 ' })],
      ['b', card('b', { title: '出发', content: '　他走了。\r\n\r\n夜里。 ' })],
    ]);
    const sum = (selectedPlacementIds?: string[]) =>
      buildExportedStorylineCard({ page: story, cardsById, selectedPlacementIds });
    // The points are spread evenly from 0 to 1 in story order. Their height is the place on the
    // page turned round: b at 50 of 100 gives 0.5, a at the top gives 1, and x at the bottom gives
    // 0.
    expect(sum()).toMatchObject({
      title: '第一卷（剧情汇总）',
      content: '### 1. 出发\n\n他走了。\n\n夜里。\n\n### 2. 遇袭\n\n### 3. 未命名卡片',
      origin: {
        nodeIds: ['b', 'a', 'x'],
        sparklinePoints: [
          { x: 0, y: 0.5 },
          { x: 0.5, y: 1 },
          { x: 1, y: 0 },
        ],
      },
    });
    // One card gives its own title, and two are joined in story order, not in the order of
    // selection. A selection that matches nothing gives null.
    expect([sum(['a'])?.title, sum(['a', 'b'])?.title, sum(['gone'])]).toEqual(['遇袭', '出发 → 遇袭', null]);
  });
});

test('an outline becomes one row of joined cards, with a frame for each folder that has any', async () => {
  const file = (title: string): OutlinePresetNode => ({
    kind: 'file',
    title,
    bookRelPath: `大纲/${title}.md`,
    workspaceRelPath: `大纲/${title}.md`,
    synopsis: ` ${title}的梗概`,
    order: 0,
  });
  const folder = (name: string, children: OutlinePresetNode[]): OutlinePresetNode => ({
    kind: 'dir',
    name,
    bookRelPath: `大纲/${name}`,
    order: 0,
    children,
  });
  const tree = [
    file('总纲'),
    folder('卷一', [file('第一章'), folder('深', [file('第二章')])]),
    folder('空', []),
    file('坏'),
  ];
  // Already linked to the first document of the outline, so it is used again and no new card is
  // made for it.
  const known = card('known', { origin: { kind: 'doc-whole', relPath: '大纲/总纲.md' } });
  const made: unknown[] = [];
  // Notes each card that it makes. The null stands for a card that could not be made, which must
  // not stop the others.
  const upsert = async ({ title = '', content }: CardInput) => {
    if (title === '坏') return null;
    made.push([title, content]);
    return card(title);
  };
  const cards = await cardsOfOutline({ sourceDir: '大纲', tree, summariesByRelPath: {} }, [known], upsert, () => true);
  // Each synopsis has lost its leading blank.
  expect(made).toEqual([
    ['第一章', '第一章的梗概'],
    ['第二章', '第二章的梗概'],
  ]);

  const empty = layOutOutline(cards!, page({}));
  // The row starts at 80 and goes on in steps of 236.
  expect(empty.placements.map(({ cardId, position }) => [cardId, position.x, position.y])).toEqual([
    ['known', 80, 80],
    ['第一章', 316, 80],
    ['第二章', 552, 80],
  ]);
  // One frame holds the chapters of the folder and of the folder inside it, reaching from 292 to
  // 764, which is 24 beyond the last card at 552 + 188. The empty folder gets none.
  expect(empty.frames).toMatchObject([
    { title: '卷一', color: 'blue', position: { x: 292, y: 36 }, size: { width: 472, height: 238 } },
  ]);
  expect(empty.edges.length).toBe(2);
  // A page that has cards already keeps them clear: the new row starts 236 below the one at 328.
  expect(layOutOutline(cards!, page({ placements: [at(0, 328)] })).placements[0]!.position.y).toBe(564);
});

test('the course of a story is spread over its box, unless its points lie there already', () => {
  // A point in the middle of the range from 0 to 1 lands in the middle of the width, 94 of 188.
  expect(projectSparklinePoints([{ x: 0.5, y: 0.5 }])).toEqual([{ x: 94, y: 18 }]);
  // A height of 20 is beyond that range, so the points are taken as places in the box and left as
  // they are.
  expect(projectSparklinePoints([{ x: 0.5, y: 20 }])).toEqual([{ x: 0.5, y: 20 }]);
});

test('the beginning of a document has no marks', () => {
  // Front matter goes, even with Windows line ends, and so do the marks of headings, quotes,
  // lists, bold and code. The lines that remain are joined by single blanks.
  expect(extractDocSummarySnippet('---\r\ntitle: 一\r\n---\r\n# 借灯\n> 潮水\n- **红线** 三圈\n\n12. `灯`')).toBe(
    '借灯 潮水 红线 三圈 灯',
  );
  const chapter = '%%伏笔%%\n<span data-qv-color="red">[[林舟]]</span>来了，金币*100。（AI：写雨夜）';
  // Hidden notes, tags, link brackets and the AI instruction are gone, but the lone star between
  // words is text and stays.
  expect(extractDocSummarySnippet(chapter)).toBe('林舟来了，金币*100。');
  // If nothing but AI instructions is there, they are kept rather than giving an empty summary.
  expect(extractDocSummarySnippet('（AI：林舟进城）\n（AI：雨夜）')).toBe('（AI：林舟进城） （AI：雨夜）');
  // A long text is cut to 180 characters, of which the last is the ellipsis.
  expect(extractDocSummarySnippet('字'.repeat(200))).toBe(`${'字'.repeat(179)}…`);
});
