import type { BoardFrame, CanvasPage, CardPlacement, StoryEdge } from '#shared/records/board';
import type { BookCard } from '#shared/records/cards';
import { linkedRelPath } from '../cards/linked-documents';
import { withKnownParts } from '../state/known-parts';
import type { StickyCardNode, StoryFlowEdge, StoryFrameNode, StoryNode } from './canvas-state';
import { centreOf, getPlacementSize } from './geometry';

/** What the canvas shows besides the page itself. Paths are relative to the book. */
interface StoryFlowContext {
  cardsById: ReadonlyMap<string, BookCard>;
  /** All documents of the book; empty while they are not known. */
  documents: ReadonlySet<string>;
  /** The document that is being written. */
  activeDocument: string | null;
  summariesByRelPath: Record<string, string>;
  inlineEditPlacementId: string | null;
  editingEdgeId: string | null;
}

/** Moving dashes are painted anew all the time; by the hundred they would take every frame. */
const MAX_FLOWING_EDGES = 12;

/** Turns a page into what the canvas draws: cards above lines, frames below them. */
export const buildStoryFlowGraph = (page: CanvasPage, context: StoryFlowContext) => ({
  nodes: [...page.frames.map(frameNode), ...page.placements.map((placement) => cardNode(placement, context))],
  edges: flowEdges(page, context),
});

function flowEdges(page: CanvasPage, { cardsById, editingEdgeId }: StoryFlowContext): StoryFlowEdge[] {
  const placements = new Map(page.placements.map((placement) => [placement.id, placement]));
  const flows = page.edges.filter(({ dashed }) => dashed).length <= MAX_FLOWING_EDGES;
  const dashes = flows ? 'is-dashed is-flowing' : 'is-dashed';
  return page.edges.flatMap((edge) => {
    const source = placements.get(edge.source);
    const target = placements.get(edge.target);
    if (!source || !target) return [];
    const [from, to] = [source, target].map(({ cardId }) => titleOf(cardsById.get(cardId)));
    return {
      ...flowEdge(edge, page.edgeStyle, source, target),
      ariaLabel: `从「${from}」到「${to}」${edge.label ? `：${edge.label}` : ''}`,
      className: edge.dashed ? dashes : undefined,
      selected: edge.id === editingEdgeId,
    };
  });
}

export const MISSING_CARD = '卡片已不在卡片盒';

const titleOf = (card?: BookCard | null) => card?.title ?? MISSING_CARD;

/** What a screen reader calls the items of the canvas. */
const KINDS = {
  card: { 'data-focus-place': true, 'aria-roledescription': '卡片' },
  frame: { 'data-focus-place': true, 'aria-roledescription': '画框' },
  line: { 'aria-roledescription': '连线' },
};

/** What lies in a frame is reached through it. */
const LETS_PRESSES_THROUGH = { pointerEvents: 'none' } as const;

const frameNode = ({ id, title, color = 'gray', position, size }: BoardFrame): StoryFrameNode => ({
  id,
  type: 'storyFrame',
  position,
  ...size,
  measured: size,
  dragHandle: '.frame-grip',
  style: LETS_PRESSES_THROUGH,
  zIndex: 0,
  ariaLabel: title,
  domAttributes: KINDS.frame,
  data: { title, color },
});

function cardNode({ id, cardId, position, size }: CardPlacement, context: StoryFlowContext): StickyCardNode {
  const card = context.cardsById.get(cardId) ?? null;
  const linked = card ? linkedRelPath(card.origin) : undefined;
  const shown = getPlacementSize({ size });
  return {
    id,
    type: 'stickyCard',
    position,
    ...shown,
    measured: shown,
    zIndex: 2,
    ariaLabel: titleOf(card),
    domAttributes: KINDS.card,
    data: {
      card,
      docPreview: linked && context.summariesByRelPath[linked],
      isBrokenLink: linked !== undefined && context.documents.size > 0 && !context.documents.has(linked),
      isActiveFile: linked !== undefined && linked === context.activeDocument,
      isInlineEditing: id === context.inlineEditPlacementId,
    },
  };
}

const flowEdge = (
  { id, source, target, label }: StoryEdge,
  style: CanvasPage['edgeStyle'],
  from: CardPlacement,
  to: CardPlacement,
): StoryFlowEdge => ({
  id,
  source,
  target,
  ...resolveDirectionalHandles(from, to),
  type: style === 'smooth' ? 'default' : 'smoothstep',
  label,
  labelBgPadding: [6, 3],
  labelBgBorderRadius: 4,
  markerEnd: 'story-arrow',
  zIndex: 1,
  domAttributes: KINDS.line,
  // Otherwise a box around cards would select their lines too.
  selectable: false,
});

/** The sides at which a line leaves one card and enters the other: those that face each other. */
export function resolveDirectionalHandles(source: CardPlacement, target: CardPlacement) {
  const [from, to] = [centreOf(source), centreOf(target)];
  const dx = to.x - from.x;
  const dy = to.y - from.y;
  if (Math.abs(dx) >= Math.abs(dy)) {
    return dx >= 0 ? { sourceHandle: 'right', targetHandle: 'left' } : { sourceHandle: 'left', targetHandle: 'right' };
  }
  return dy >= 0 ? { sourceHandle: 'bottom', targetHandle: 'top' } : { sourceHandle: 'top', targetHandle: 'bottom' };
}

/**
 * The new nodes, with what the writer is doing to them: they stay selected, and one that is being dragged or resized
 * stays in the hand. A node that looks as before stays the same object, so that it is not drawn again.
 */
export function mergeSyncedStoryFlowNodes(
  live: StoryNode[],
  graph: StoryNode[],
  moving: ReadonlySet<string>,
): StoryNode[] {
  const liveById = new Map(live.map((node) => [node.id, node]));
  return unchangedOr(
    live,
    graph.map((node) => {
      const shown = liveById.get(node.id);
      if (!shown) return node;
      const { position, width, height, measured, selected, dragging, resizing } = shown;
      return withKnownParts(shown, {
        ...node,
        ...(selected !== undefined && { selected }),
        ...(dragging !== undefined && { dragging }),
        ...(resizing !== undefined && { resizing }),
        ...((moving.has(node.id) || resizing) && { position }),
        ...(resizing && { width, height, measured }),
      } as StoryNode);
    }),
  );
}

export function mergeSyncedStoryFlowEdges(live: StoryFlowEdge[], graph: StoryFlowEdge[]): StoryFlowEdge[] {
  const liveById = new Map(live.map((edge) => [edge.id, edge]));
  return unchangedOr(
    live,
    graph.map((edge) => withKnownParts(liveById.get(edge.id), edge)),
  );
}

const unchangedOr = <T>(before: T[], after: T[]): T[] =>
  before.length === after.length && after.every((item, index) => item === before[index]) ? before : after;
