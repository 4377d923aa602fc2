/*
 * Moves the contents of a frame along with it while it is dragged, and stores the result at the
 * end. The start of a drag records where each frame and its contents stood; every later step
 * computes places from that record and shows them on the canvas only. The board is patched once,
 * at the stop, which also clears the record. The three handlers share it, so a start must come
 * before the other two.
 */
import type { BoardPatchOp, BoardPosition } from '#shared/records/board';
import { useBoardStore } from '../state/board-store';
import { type StoryNode, shownPage, useStorylineCanvasState } from './canvas-state';
import { isPlacementCenterInsideFrame, rounded } from './geometry';

/** A frame that is being moved, with the cards and frames that it carries. */
interface DragSnapshot {
  frameId: string;
  startFramePos: BoardPosition;
  carried: { id: string; startPos: BoardPosition }[];
}

const canvas = useStorylineCanvasState;
let snapshots: DragSnapshot[] = [];

/** What lies in a moved frame goes with it: once, and unless it is moved itself. */
export function handleNodeDragStart(moved: readonly StoryNode[]): void {
  const page = shownPage();
  // Starts with the dragged items themselves, so that a selected card inside a selected frame is
  // not also carried.
  const claimed = new Set(moved.map(({ id }) => id));
  snapshots = moved.flatMap(({ id: frameId, position }) => {
    const frame = page?.frames.find(({ id }) => id === frameId);
    if (!frame) return [];
    const inside = [...page!.placements, ...page!.frames].filter(
      (item) => !claimed.has(item.id) && isPlacementCenterInsideFrame(item, { ...frame, position }),
    );
    // Claimed before the next frame is looked at: a card within two dragged frames goes with the
    // one that comes first in `moved`.
    for (const { id } of inside) claimed.add(id);
    const carried = inside.map(({ id, position: startPos }) => ({ id, startPos }));
    return { frameId, startFramePos: { ...position }, carried };
  });
  canvas.setState({ movingNodeIds: claimed });
}

/** The canvas moves what is dragged; what its frames carry follows here. */
export function handleNodeDrag(moved: readonly StoryNode[]): void {
  const positions = carriedPositions(moved);
  if (positions.size === 0) return;
  canvas.setState(({ nodes }) => ({
    nodes: nodes.map((node) => {
      const position = positions.get(node.id);
      return position ? { ...node, position } : node;
    }),
  }));
}

/** Stores the new places of everything that has moved, in one change. */
export function handleNodeDragStop(moved: readonly StoryNode[]): void {
  const page = shownPage();
  // Rounded before the offsets are taken, so that a frame and its contents move by the same
  // amount.
  const landed = moved.map((node) => ({ ...node, position: rounded(node.position) }));
  // Reads the snapshots, so it has to run before they are emptied.
  const positions = carriedPositions(landed);
  for (const { id, position } of landed) positions.set(id, position);
  snapshots = [];
  canvas.setState({ movingNodeIds: new Set() });
  if (!page) return;

  const pageId = page.id;
  // Goes through the stored items, so something deleted during the drag is not written back, and
  // what ended at its stored place is left out.
  const movedOnly = <T extends { id: string; position: BoardPosition }>(items: T[]) =>
    items.flatMap((item) => {
      const position = positions.get(item.id);
      const hasMoved = position && (position.x !== item.position.x || position.y !== item.position.y);
      return hasMoved ? { ...item, position: rounded(position) } : [];
    });
  const operations: BoardPatchOp[] = [
    ...movedOnly(page.frames).map((frame) => ({ op: 'upsertFrame' as const, pageId, frame })),
    ...movedOnly(page.placements).map((placement) => ({ op: 'upsertPlacement' as const, pageId, placement })),
  ];
  void useBoardStore.getState().patchBoard(operations);
}

/**
 * Offsets count from the start of the drag, not from the last step, so they do not add up over
 * many calls. A frame dragged from (100, 100) to (130, 90) takes a card from (120, 150) to (150,
 * 140).
 */
function carriedPositions(moved: readonly StoryNode[]): Map<string, BoardPosition> {
  const positions = new Map<string, BoardPosition>();
  for (const { frameId, startFramePos, carried } of snapshots) {
    const frame = moved.find(({ id }) => id === frameId);
    const dx = (frame?.position.x ?? startFramePos.x) - startFramePos.x;
    const dy = (frame?.position.y ?? startFramePos.y) - startFramePos.y;
    if (dx === 0 && dy === 0) continue;
    for (const { id, startPos } of carried) positions.set(id, { x: startPos.x + dx, y: startPos.y + dy });
  }
  return positions;
}
