import type { Connection, OnConnectEnd } from '@xyflow/react';
import type { BoardFrame, BoardPosition, StoryEdge } from '#shared/records/board';
import { useBoardStore } from '../state/board-store';
import { shownPage, useStorylineCanvasState } from './canvas-state';
import { showNewItem } from './focus-requests';
import {
  computeBoundingFrameForPlacements,
  createUniqueBoardItemId,
  DEFAULT_FRAME_HEIGHT,
  DEFAULT_FRAME_WIDTH,
  rounded,
} from './geometry';

/** What one does with the frames of the shown page, and with the lines between its cards. */

const canvas = useStorylineCanvasState;

export function createFrameAt(
  point: BoardPosition,
  options: Partial<Pick<BoardFrame, 'title' | 'color' | 'size'>> = {},
) {
  const page = shownPage();
  if (!page) return;
  const frame: BoardFrame = {
    id: createUniqueBoardItemId('frame', page.frames),
    title: options.title ?? `画框 ${page.frames.length + 1}`,
    color: options.color ?? 'gray',
    position: rounded(point),
    size: options.size ?? { width: DEFAULT_FRAME_WIDTH, height: DEFAULT_FRAME_HEIGHT },
  };
  void useBoardStore.getState().patchBoard([{ op: 'upsertFrame', pageId: page.id, frame }]);
  canvas.setState({ editingEdgeId: null, editingFrameId: frame.id });
  showNewItem(frame.id, frame.position, frame.size);
}

/** Puts a new frame around the selected cards. */
export function handleWrapSelectedInFrame(): void {
  const selected = new Set(canvas.getState().selectedPlacementIds);
  const placements = shownPage()?.placements.filter(({ id }) => selected.has(id)) ?? [];
  if (placements.length === 0) return;
  const { position, size } = computeBoundingFrameForPlacements(placements);
  createFrameAt(position, { size });
}

export const handleUpdateFrame = (id: string, patch: Partial<Pick<BoardFrame, 'title' | 'color'>>): void =>
  changeFrame(id, patch);

export const handleResizeFrameEnd = (id: string, width: number, height: number, x: number, y: number): void =>
  changeFrame(id, { position: { x, y }, size: { width, height } });

function changeFrame(id: string, change: Partial<BoardFrame>): void {
  const page = shownPage();
  const frame = page?.frames.find((each) => each.id === id);
  if (!frame) return;
  void useBoardStore.getState().patchBoard([{ op: 'upsertFrame', pageId: page!.id, frame: { ...frame, ...change } }]);
}

/** Lets the frame edit its title, wherever that was asked for. */
export function handleRenameFrame({ id }: BoardFrame): void {
  canvas.setState(({ renameFrameSignalById: asked }) => ({
    inlineEditPlacementId: null,
    editingEdgeId: null,
    editingFrameId: id,
    renameFrameSignalById: { ...asked, [id]: (asked[id] ?? 0) + 1 },
  }));
}

/** What lay in the frame stays where it is. */
export function handleDeleteFrame(id: string): void {
  const { pageId, editingFrameId } = canvas.getState();
  if (editingFrameId === id) canvas.setState({ editingFrameId: null });
  void useBoardStore.getState().patchBoard([{ op: 'deleteFrame', pageId, id }]);
}

/** Draws a line from one card to another. There may be several between the same two. */
export function handleConnect({ source, target }: Pick<Connection, 'source' | 'target'>): void {
  const page = shownPage();
  const isCard = (id: string) => page?.placements.some((placement) => placement.id === id);
  if (!page || source === target || !isCard(source) || !isCard(target)) return;
  const edge: StoryEdge = { id: createUniqueBoardItemId('edge', page.edges), source, target };
  void useBoardStore.getState().patchBoard([{ op: 'upsertEdge', pageId: page.id, edge }]);
}

/** The canvas ends a line only at the dots on the edges of a card. The whole card takes it as well. */
export const handleConnectEnd: OnConnectEnd = (event, { isValid, fromNode }) => {
  if (isValid || !fromNode) return;
  const { clientX, clientY } = 'changedTouches' in event ? event.changedTouches[0]! : event;
  const target = document.elementFromPoint(clientX, clientY)?.closest<HTMLElement>('.react-flow__node');
  if (target) handleConnect({ source: fromNode.id, target: target.dataset.id! });
};

/** Changes a line, unless it was removed meanwhile. Without a text or dashes it is stored without these fields. */
export function handleUpdateEdge({ label, dashed, ...edge }: StoryEdge, pageId: string): void {
  const { board, patchBoard } = useBoardStore.getState();
  const page = board?.pages.find(({ id }) => id === pageId);
  if (!page?.edges.some(({ id }) => id === edge.id)) return;
  const changed = { ...edge, ...(label && { label }), ...(dashed && { dashed }) };
  void patchBoard([{ op: 'upsertEdge', pageId, edge: changed }]);
}

export function handleDeleteEdge(id: string): void {
  const { pageId, editingEdgeId } = canvas.getState();
  if (editingEdgeId === id) canvas.setState({ editingEdgeId: null });
  void useBoardStore.getState().patchBoard([{ op: 'deleteEdge', pageId, id }]);
}
