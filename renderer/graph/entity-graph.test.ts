// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { type FittedView, fitGraphViewport } from './graph-fit';
import {
  buildAdjacencyMap,
  drawEntityLinkLabel,
  drawEntityNode,
  type GraphLink,
  type GraphLook,
  type GraphNode,
  type GraphPalette,
  resolveLinkColor,
  resolveLinkWidth,
  type Sight,
} from './graph-painting';

const node = (title: string, fields: Partial<GraphNode> = {}): GraphNode => ({
  id: title,
  title,
  bookRelPath: '',
  workspaceRelPath: '',
  kind: 'character',
  aliases: [],
  summary: '',
  degree: 0,
  words: title.toLowerCase(),
  x: 0,
  y: 0,
  ...fields,
});
const link = (source: string, target: string, origin: GraphLink['origin'] = 'wikilink') => ({
  id: '',
  source,
  target,
  origin,
});
const links = [link('温伯', '罗照', 'yaml_relation'), link('罗照', '盐仓'), link('盐仓', '阿葵')];
const palette = {
  borderDefault: 'quiet',
  dimLink: 'dim',
  character: 'person',
  setting: 'place',
} as GraphPalette;
const look = (fields: Partial<GraphLook> = {}): GraphLook => {
  const hoveredId = fields.hoveredId ?? null;
  const neighbors = new Set(hoveredId && [hoveredId, ...buildAdjacencyMap(links).get(hoveredId)!]);
  return { palette, hoveredId, neighbors, query: '', ...fields };
};
const sight: Sight = { left: -500, top: -500, right: 500, bottom: 500, scale: 1, isRushed: false };

test('the lines of the hovered note stand out, those declared in its front matter in a colour of their own', () => {
  const drawn = (at: GraphLook) => links.map((each) => [resolveLinkColor(each, at), resolveLinkWidth(each, at)]);
  expect(drawn(look())).toEqual(Array(3).fill(['quiet', 1.3]));
  expect(drawn(look({ hoveredId: '罗照' }))).toEqual([
    ['person', 2.2],
    ['place', 2.2],
    ['dim', 0.8],
  ]);
});

/** The opacity of each disc that is filled: of the halo, if there is one, and of the note itself. */
function discs(title: string, at: GraphLook): number[] {
  const filled: number[] = [];
  const context = { globalAlpha: 1, fill: () => filled.push(context.globalAlpha) };
  const others = new Proxy(context, { get: (target, key) => Reflect.get(target, key) ?? (() => {}) });
  drawEntityNode(node(title), others as unknown as CanvasRenderingContext2D, sight, at);
  return filled;
}

test.each([
  ['nothing', '温伯', {}, [1]],
  ['a search that finds it', '温伯', { query: '温' }, [0.26, 1]],
  ['a search that does not', '罗照', { query: '温' }, [0.2]],
  ['the pointer', '罗照', { hoveredId: '罗照' }, [0.26, 1]],
  ['the pointer over a neighbour', '温伯', { hoveredId: '罗照' }, [1]],
  ['the pointer elsewhere', '阿葵', { hoveredId: '罗照' }, [0.2]],
  ['the pointer elsewhere and a search that finds it', '阿葵', { hoveredId: '罗照', query: '葵' }, [0.15, 0.2]],
  ['the pointer over it, though the search misses it', '罗照', { hoveredId: '罗照', query: '葵' }, [0.26, 1]],
])('%s decides how strongly a note is drawn', (_, title, fields, expected) => {
  expect(discs(title, look(fields))).toEqual(expected);
});

test('lines are named only from near, and while a note is hovered only its own', () => {
  const named = (scale: number, hoveredId: string | null) => {
    const fillText = vi.fn();
    const context = { fillText, fillRect() {}, measureText: () => ({ width: 20 }) };
    const labelled = { ...link('', ''), source: node('温伯'), target: node('罗照', { x: 80 }), label: '父女' };
    drawEntityLinkLabel(labelled, context as never, { ...sight, scale }, look({ hoveredId }));
    return fillText.mock.calls;
  };
  expect(named(1, null)).toEqual([['父女', 40, 0]]);
  expect(named(0.5, null)).toEqual([]);
  expect(named(1, '罗照')).toHaveLength(1);
  expect(named(1, '阿葵')).toEqual([]);
});

test.each([
  ['none', [], {}],
  ['one, not too large', [[10, 20]], { centerAt: [10, 30, 280], zoom: [1.35, 280] }],
  [
    'two side by side',
    [
      [0, 0],
      [100, 0],
    ],
    { centerAt: [50, 8, 280], zoom: [1.65, 280] },
  ],
  [
    'two far apart, not too small',
    [
      [0, 0],
      [9000, 0],
    ],
    { centerAt: [4500, 8, 280], zoom: [0.45, 280] },
  ],
  [
    'four, all there are',
    [
      [0, 0],
      [1, 1],
      [2, 2],
      [3, 3],
    ],
    { zoomToFit: [320, 56] },
  ],
])('the view is fitted to %s', (_, places, asked) => {
  const calls: Record<string, unknown[]> = {};
  const view = new Proxy({} as FittedView, {
    get:
      (_, name: string) =>
      (...values: unknown[]) =>
        Object.assign(calls, { [name]: values }),
  });
  const nodes = places.map(([x, y]) => node('温伯', { x, y }));
  fitGraphViewport(view, nodes, { width: 0, height: 0 });
  expect(calls).toEqual(asked);
});
