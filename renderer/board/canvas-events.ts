import type { MouseEvent as ReactMouseEvent } from 'react';
import type { BoardPosition } from '#shared/records/board';
import { useCardStore } from '../state/card-store';
import { type CanvasContextTarget, type StoryNode, shownPage, useStorylineCanvasState } from './canvas-state';

/** What presses on the canvas do to the selection, the inspector and the menu. */

const canvas = useStorylineCanvasState;

type Press = MouseEvent | ReactMouseEvent;

/** The keys of a press on the canvas belong to it, and no longer to a text elsewhere. */
function takeKeys({ currentTarget, target }: Press): void {
  const root = ((currentTarget ?? target) as Element).closest<HTMLElement>('.story-canvas');
  if (!root?.contains(document.activeElement)) root?.focus({ preventScroll: true });
}

export function handleFlowNodeClick(event: Press, node: StoryNode): void {
  takeKeys(event);
  const editingFrameId = node.type === 'storyFrame' ? node.id : null;
  canvas.setState({ contextTarget: null, editingEdgeId: null, editingFrameId });
}

export function handleFlowEdgeClick(event: Press, { id }: { id: string }): void {
  takeKeys(event);
  canvas.setState({ contextTarget: null, editingFrameId: null, editingEdgeId: id });
}

export function handleFlowPaneClick(event: Press): void {
  takeKeys(event);
  canvas.setState({ contextTarget: null, editingFrameId: null, editingEdgeId: null });
}

/** The kit hears of no tap beside the cards. */
export function handlePaneTap(event: ReactMouseEvent): void {
  const { pointerType } = event.nativeEvent as PointerEvent;
  if (pointerType !== 'touch' || !(event.target as Element).matches('.react-flow__pane')) return;
  takeKeys(event);
  canvas.getState().clearSelectionAndInspector();
}

export function closeContextMenu(): void {
  if (canvas.getState().contextTarget) canvas.setState({ contextTarget: null });
}

export function handleFlowSelectionChange({ nodes }: { nodes: StoryNode[] }): void {
  const ids = cardsOf(nodes);
  const before = canvas.getState().selectedPlacementIds;
  const isSame = ids.length === before.length && ids.every((id, index) => id === before[index]);
  if (isSame) return;
  // The inspector shows the cards around which a box was just drawn, no longer a frame that was clicked before.
  const isMany = ids.length >= 2;
  canvas.setState({ selectedPlacementIds: ids, ...(isMany && { editingFrameId: null, editingEdgeId: null }) });
}

const cardsOf = (nodes: readonly StoryNode[]) => nodes.filter(({ type }) => type === 'stickyCard').map(({ id }) => id);

export function handlePaneContextMenu(event: Press): void {
  const at = pointer(event);
  open(event, { kind: 'pane', screenPos: at, flowPos: canvas.getState().flow!.screenToFlowPosition(at) });
}

export function handleNodeContextMenu(event: Press, { id, type }: StoryNode): void {
  // A text that is being written has a menu of its own, to copy and paste.
  if ((event.target as Element).matches('input, textarea')) return;
  const frame = shownPage()?.frames.find((each) => each.id === id);
  const selected = canvas.getState().selectedPlacementIds;
  if (type === 'stickyCard') openOnCards(event, id, selected.includes(id) ? selected : [id]);
  else open(event, frame ? { kind: 'frame', screenPos: pointer(event), frame } : null);
}

/** After a box selection, a press on any of its nodes is one on the box that lies over them. */
export function handleSelectionContextMenu(event: Press, nodes: StoryNode[]): void {
  const ids = cardsOf(nodes);
  if (ids[0]) openOnCards(event, ids[0], ids);
  else open(event, null);
}

function openOnCards(event: Press, placementId: string, selectedPlacementIds: string[]): void {
  const cardId = shownPage()?.placements.find(({ id }) => id === placementId)?.cardId;
  const card = useCardStore.getState().cards.find(({ id }) => id === cardId) ?? null;
  open(event, { kind: 'card', screenPos: pointer(event), placementId, card, selectedPlacementIds });
}

function open(event: Press, contextTarget: CanvasContextTarget | null): void {
  event.preventDefault();
  canvas.setState({ contextTarget });
}

const pointer = ({ clientX: x, clientY: y }: Press): BoardPosition => ({ x, y });
