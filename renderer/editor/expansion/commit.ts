import { isolateHistory } from '@codemirror/commands';
import type { EditorView } from '@codemirror/view';
import { programmaticPreviewAnnotation, setInlinePreviewEffect } from './preview';
import type { ExpansionBracketTarget } from './targets';

/** Whether the prompt still stands where it was found. */
export const isStillThere = ({ state: { doc } }: EditorView, { from, to, originalSlice }: ExpansionBracketTarget) =>
  to <= doc.length && doc.sliceString(from, to) === originalSlice;

export const PROMPT_CHANGED = '正文或括号选区已发生变化，请重新触发扩写。';

/** Puts the accepted text in the place of its prompt, as one step of undo. Returns why that is impossible, or null. */
export function applyAtomicExpansion(
  view: EditorView,
  target: ExpansionBracketTarget,
  insertText: string,
): string | null {
  if (view.state.readOnly) return '当前编辑器处于只读状态，无法替换。';
  if (!isStillThere(view, target)) return PROMPT_CHANGED;
  const { from, to } = target;
  const insert = view.state.toText(insertText);
  view.dispatch({
    changes: { from, to, insert },
    selection: { anchor: from + insert.length },
    scrollIntoView: true,
    userEvent: 'input.expand',
    effects: setInlinePreviewEffect.of(null),
    annotations: [isolateHistory.of('full'), programmaticPreviewAnnotation.of(true)],
  });
  return null;
}
