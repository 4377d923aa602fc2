import type { KeyboardEvent } from 'react';
import { useStorylineCanvasState } from './canvas-state';
import { handleNodeDrag, handleNodeDragStart, handleNodeDragStop } from './frame-drag';

/**
 * The canvas moves what is selected by the arrow keys, but reports no drag. So the first key begins one, and a pause
 * ends it.
 */

const PAUSE_MS = 300;
let pause: ReturnType<typeof setTimeout> | undefined;

const selectedNodes = () => useStorylineCanvasState.getState().nodes.filter(({ selected }) => selected);

const MOVES = '.react-flow__node, .react-flow__node button, .react-flow__nodesselection-rect';

const isMoveKey = ({ key, target }: KeyboardEvent) => key.startsWith('Arrow') && (target as Element).matches(MOVES);

/** To be called before the canvas hears of the key. */
export function beginKeyMove(event: KeyboardEvent): void {
  if (isMoveKey(event) && pause === undefined) handleNodeDragStart(selectedNodes());
}

/** To be called after the canvas has moved the nodes. */
export function followKeyMove(event: KeyboardEvent): void {
  if (!isMoveKey(event)) return;
  handleNodeDrag(selectedNodes());
  clearTimeout(pause);
  pause = setTimeout(endKeyMove, PAUSE_MS);
}

/** Stores the move at once, if there is one. */
export function endKeyMove(): void {
  if (pause === undefined) return;
  clearTimeout(pause);
  pause = undefined;
  handleNodeDragStop(selectedNodes());
}
