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

class Typewriter {
  #frame = 0;
  /** Text that moves under a pressed mouse would be selected by it. */
  #isPressed = false;

  constructor(readonly view: EditorView) {
    view.dom.ownerDocument.addEventListener('mouseup', this.released);
  }

  update({ selectionSet, docChanged }: ViewUpdate): void {
    if (docChanged) this.#isPressed = false;
    if ((selectionSet || docChanged) && this.view.hasFocus && !this.#isPressed) this.#scrollSoon();
  }

  pressed(): void {
    this.#isPressed = true;
  }

  released = ({ button }: MouseEvent): void => {
    if (this.#isPressed && button === 0 && this.view.state.selection.main.empty) this.#scrollSoon();
    this.#isPressed = false;
  };

  destroy(): void {
    cancelAnimationFrame(this.#frame);
    this.view.dom.ownerDocument.removeEventListener('mouseup', this.released);
  }

  /** By the next frame the change is laid out, and a burst of them scrolls once. */
  #scrollSoon(): void {
    cancelAnimationFrame(this.#frame);
    this.#frame = requestAnimationFrame(() => scrollToCaret(this.view));
  }
}

function scrollToCaret(view: EditorView): void {
  const caret = view.coordsAtPos(view.state.selection.main.head);
  const { top, height } = view.scrollDOM.getBoundingClientRect();
  const distance = caret ? caret.top - (top + CARET_HEIGHT * height) : 0;
  if (Math.abs(distance) > DEAD_ZONE_PX) view.scrollDOM.scrollTop += distance;
}

const typewriterPlugin = ViewPlugin.fromClass(Typewriter, {
  eventObservers: {
    mousedown() {
      this.pressed();
    },
  },
});
