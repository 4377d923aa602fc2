import { defaultKeymap, history, historyKeymap } from '@codemirror/commands';
import { EditorView, keymap } from '@codemirror/view';

/** The editor component with nothing of ours. */
export function showBareEditor(parent: Element, doc: string): void {
  const extensions = [history(), keymap.of([...defaultKeymap, ...historyKeymap]), EditorView.lineWrapping];
  new EditorView({ doc, extensions, parent });
}
