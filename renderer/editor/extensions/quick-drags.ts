import { EditorView } from '@codemirror/view';

/** The distance (px) after which CodeMirror takes a press on marked words for a new selection. */
const SELECTING = 10;

/**
 * A quick hand is farther than that when the browser begins to drag the marked words, right after it has reported the
 * move. CodeMirror would select what the hand has passed, and only that would be dragged.
 */
export const quickDrags = EditorView.domEventObservers({
  mousedown({ clientX, clientY }, view) {
    const listening = new AbortController();
    const moved = (event: MouseEvent) => {
      if (Math.max(Math.abs(event.clientX - clientX), Math.abs(event.clientY - clientY)) < SELECTING) return;
      listening.abort();
      if (mayBecomeDrag(view)) event.stopPropagation();
    };
    document.addEventListener('mousemove', moved, { capture: true, signal: listening.signal });
  },
});

/** CodeMirror's types do not declare what it knows of the press. */
const mayBecomeDrag = (view: EditorView) =>
  (view as unknown as { inputState: { mouseSelection: { dragging: boolean | null } | null } }).inputState.mouseSelection
    ?.dragging === null;
