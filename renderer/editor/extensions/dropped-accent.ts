import type { Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';

/**
 * On a Mac some keys begin an accent with Option, and so does the one of ⌥E. No handler of the key can keep the system
 * from writing it, so after such a shortcut the text does not take it.
 */
const dropping = new WeakSet<EditorView>();

/** To be called when a shortcut has taken a key whose name is "Dead". */
export const dropAccent = (view: EditorView) => void dropping.add(view);

export const droppedAccent: Extension = EditorView.inputHandler.of((view, _from, _to, text) => {
  if (!dropping.delete(view) || !/^[\p{Sk}\p{Lm}]$/u.test(text)) return false;
  // The accent waits for its letter until the focus leaves the text.
  setTimeout(() => {
    if (!view.hasFocus) return;
    view.contentDOM.blur();
    view.focus();
  });
  return true;
});
