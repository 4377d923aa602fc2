import type { Extension } from '@codemirror/state';
import { type EditorView, ViewPlugin, type ViewUpdate } from '@codemirror/view';

/** Keeps the line of the caret at the same height while the writer types or moves about. */
export function typewriterExtension(enabled: boolean): Extension {
  return enabled ? typewriterPlugin : [];
}

/** Of the view's height, from the top. */
const CARET_HEIGHT = 0.48;
/** Smaller distances are left, so that the page doesn't tremble. */
const DEAD_ZONE_PX = 6;

const typewriterPlugin = ViewPlugin.define((view: EditorView) => {
  let frame = 0;
  const scroll = () => {
    const caret = view.coordsAtPos(view.state.selection.main.head);
    const { top, height } = view.scrollDOM.getBoundingClientRect();
    const distance = caret ? caret.top - (top + CARET_HEIGHT * height) : 0;
    if (Math.abs(distance) > DEAD_ZONE_PX) view.scrollDOM.scrollTop += distance;
  };
  return {
    update({ selectionSet, docChanged }: ViewUpdate) {
      if (!(selectionSet || docChanged) || !view.hasFocus) return;
      cancelAnimationFrame(frame);
      // By then the change is laid out, and a burst of them scrolls once.
      frame = requestAnimationFrame(scroll);
    },
    destroy: () => cancelAnimationFrame(frame),
  };
});
