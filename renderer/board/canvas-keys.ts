import type { KeyboardEvent } from 'react';
import { flushSync } from 'react-dom';
import { useStorylineCanvasState, withSelection } from './canvas-state';

/** What keys do to the card, frame or line that has the focus. `key-moves.ts` moves it. */

const canvas = useStorylineCanvasState;
const ITEM = '.react-flow__node, .react-flow__edge';

/** Gives the focus to a card, a frame or a line. */
export function focusItem(id: string): void {
  const item = document.querySelector<HTMLElement>(`:is(${ITEM})[data-id="${CSS.escape(id)}"]`);
  item?.focus({ preventScroll: true });
}

/** Enter and Space open the bar of a frame or a line, as a click does. The text of a line is written at once. */
export function openByKey({ key, target }: KeyboardEvent): void {
  if (!isPress(key) || !(target as Element).matches(ITEM)) return;
  const id = idOf(target);
  const isLine = canvas.getState().edges.some((edge) => edge.id === id);
  const isFrame = canvas.getState().nodes.some((node) => node.id === id && node.type === 'storyFrame');
  flushSync(() => canvas.setState({ editingEdgeId: isLine ? id : null, editingFrameId: isFrame ? id : null }));
  if (isLine) document.querySelector<HTMLElement>('.inspector .input')?.focus();
}

/**
 * Escape ends the selection and closes the bar; Enter with Ctrl takes a card out of the selection again. To be called
 * before the canvas hears of the key, because it would take the focus away too.
 */
export function deselectByKey(event: KeyboardEvent): void {
  const target = event.target as Element;
  const { editingEdgeId, editingFrameId, nodes, clearSelectionAndInspector } = canvas.getState();
  if (event.key === 'Escape' && target.matches(`:is(${ITEM}), .inspector :not(.input)`)) {
    clearSelectionAndInspector();
    const id = editingEdgeId ?? editingFrameId;
    if (id && !target.matches(ITEM)) focusItem(id);
  } else if (isPress(event.key) && (event.ctrlKey || event.metaKey) && target.matches('.react-flow__node.selected')) {
    const rest = nodes.filter(({ id, selected }) => selected && id !== idOf(target));
    canvas.setState({ nodes: withSelection(nodes, new Set(rest.map(({ id }) => id))) });
  } else return;
  event.stopPropagation();
}

const isPress = (key: string) => key === 'Enter' || key === ' ';

const idOf = (item: EventTarget) => (item as HTMLElement).dataset.id!;
