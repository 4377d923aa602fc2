import { history, historyField, historyKeymap, isolateHistory, redo, undo } from '@codemirror/commands';
import {
  type ChangeDesc,
  Compartment,
  EditorState,
  type Extension,
  Prec,
  type StateCommand,
  type StateEffect,
  type Transaction,
} from '@codemirror/state';
import { type Command, EditorView, type KeyBinding } from '@codemirror/view';

const compartment = new Compartment();

/** Undo and redo. Each sentence is a step of its own. */
export const undoSteps = (): Extension => compartment.of(history({ joinToEvent }));

const SENTENCE_END_RE = /[。！？…!?][”’」』）)"']*\s*$/;
/** Still belongs to the sentence that it ends. */
const ENDING_RE = /^[。！？…!?”’」』）)"'\s]/;

function joinToEvent({ startState, changes }: Transaction, isAdjacent: boolean): boolean {
  let begins = false;
  changes.iterChanges((from, _to, _fromB, _toB, insert) => {
    const before = startState.doc.sliceString(Math.max(0, from - 8), from);
    const text = insert.sliceString(0, 1);
    begins ||= text !== '' && !ENDING_RE.test(text) && SENTENCE_END_RE.test(before);
  });
  return isAdjacent && !begins;
}

/**
 * The keys for undo and redo. No press is used up by a step that changed nothing in the end. CodeMirror's others do
 * nothing: Ctrl+U, which a writer presses for underlined words, would take back what was just written.
 */
export const undoKeys: KeyBinding[] = historyKeymap.map(({ run, ...binding }) => {
  const command = [undo, redo].find((command) => command === run);
  return command ? { ...binding, run: overEmptySteps(command) } : binding;
});

/** With Caps Lock, the keymap takes Ctrl+Shift+Z for Ctrl+Z, and would undo more instead of redoing. */
export const redoInCapitals = Prec.high(
  EditorView.domEventHandlers({
    keydown({ key, shiftKey, ctrlKey, metaKey, altKey }, view) {
      if (key !== 'z' || !shiftKey || altKey || !(ctrlKey || metaKey)) return false;
      overEmptySteps(redo)(view);
      return true;
    },
  }),
);

/** A word that the writer gave up in an input method leaves such a step. */
function overEmptySteps(command: StateCommand): Command {
  return (view) => {
    let isEmpty = false;
    const step = () =>
      command({
        state: view.state,
        dispatch(transaction) {
          isEmpty = !transaction.docChanged;
          view.dispatch(transaction);
        },
      });
    const hasStep = step();
    while (isEmpty && step());
    return hasStep;
  };
}

/**
 * To be dispatched together with changes that come from elsewhere. It drops the steps that cannot be undone or
 * redone any more, because their place has changed: they would make a text that never existed.
 */
export function dropUnfitSteps(state: EditorState, changes: ChangeDesc): StateEffect<unknown>[] {
  // A state without the other extensions, in which going through the steps costs next to nothing.
  const start = EditorState.create({
    doc: state.doc,
    selection: { anchor: state.selection.main.anchor, head: state.selection.main.head },
    extensions: [history(), historyField.init(() => state.field(historyField))],
  });
  const undone = stepsThatFit(start, changes, undo);
  const redone = stepsThatFit(start, changes, redo);
  if (undone.isWhole && redone.isWhole) return [];

  // The steps that are left are done once more in a new history.
  const { doc, selection } = undone.steps.at(-1)?.state ?? start;
  let kept = EditorState.create({ doc, selection, extensions: history() });
  const again = (step: Transaction, changes = step.changes, selection = step.newSelection) => {
    kept = kept.update({ changes, selection, annotations: isolateHistory.of('full') }).state;
  };
  for (const step of undone.steps.toReversed())
    again(step, step.changes.invert(step.startState.doc), step.startState.selection);
  for (const step of redone.steps) again(step);
  for (const _ of redone.steps) undo({ state: kept, dispatch: ({ state }) => (kept = state) });
  const left = kept.field(historyField);
  return [compartment.reconfigure([history({ joinToEvent }), historyField.init(() => left)])];
}

/** The steps from here on, up to the first whose place is touched by the changes. */
function stepsThatFit(start: EditorState, changes: ChangeDesc, command: StateCommand) {
  const steps: Transaction[] = [];
  for (let state = start; ; ) {
    let next: Transaction | undefined;
    command({ state, dispatch: (transaction) => (next = transaction) });
    const step = next;
    if (!step) return { steps, isWhole: true };
    if (areTouching(step.changes, changes)) return { steps, isWhole: false };
    steps.push(step);
    changes = changes.mapDesc(step.changes);
    state = step.state;
  }
}

/** What was inserted right beside a step leaves it as it is. */
function areTouching(step: ChangeDesc, changes: ChangeDesc): boolean {
  let isTouching = false;
  step.iterChangedRanges((from, to) =>
    changes.iterChangedRanges((start, end) => {
      isTouching ||= start === end && from < to ? from < start && end < to : from <= end && start <= to;
    }),
  );
  return isTouching;
}
