import {
  deleteCharBackward,
  deleteGroupBackward,
  deleteLineBoundaryBackward,
  standardKeymap,
} from '@codemirror/commands';
import {
  ChangeSet,
  EditorSelection,
  EditorState,
  type Extension,
  type Line,
  Prec,
  type Text,
  Transaction,
  type TransactionSpec,
} from '@codemirror/state';
import { type Command, EditorView, type KeyBinding, keymap } from '@codemirror/view';
import { externalSyncAnnotation } from '../external-sync';
import { isInsideSyntaxCodeBlock } from './code-blocks';
import { ColorLine } from './color-tags';
import { getHiddenFrontmatter } from './front-matter-block';
import { getHeadingPrefixInfo } from './heading-levels';

/**
 * Makes the markers and the front matter that live preview hides behave like styles of a paragraph:
 * the caret never rests in them, typing never lands in them, and the keys at a heading's edges treat
 * its marker as one with the line.
 */
export function writerKeymapExtension(enabled: boolean): Extension {
  return enabled
    ? [Prec.high(keymap.of(writerKeys)), visibleCaretFilter, compositionStart, writerInputGuardFilter]
    : [];
}

export const handleHeadingBackspace: Command = (view) => {
  const at = caretLine(view);
  if (!at) return false;
  if (at.textStart > at.line.from && at.pos === at.textStart) {
    dispatchCaret(view, at.line.from, {
      changes: { from: at.line.from, to: at.textStart },
      userEvent: 'delete.backward',
    });
    return true;
  }
  return at.pos <= at.bodyStart && at.bodyStart > 0;
};

export const handleHeadingEnter: Command = (view) => {
  const at = caretLine(view);
  if (!at || at.textStart === at.line.from) return false;
  const { line, pos, textStart } = at;
  if (pos <= textStart) {
    dispatchCaret(view, textStart + 1, { changes: { from: line.from, insert: '\n' }, userEvent: 'input' });
  } else if (pos === line.to) {
    dispatchCaret(view, line.to + 1, { changes: { from: line.to, insert: '\n' }, userEvent: 'input' });
  } else return false;
  return true;
};

export const handleHeadingArrowLeft: Command = (view) => {
  const at = caretLine(view);
  if (!at) return false;
  if (at.textStart > at.line.from && at.pos === at.textStart) {
    if (at.line.number > 1 && at.line.from > at.bodyStart) dispatchCaret(view, at.line.from - 1);
    return true;
  }
  return at.pos <= at.bodyStart && at.bodyStart > 0;
};

export const handleFrontmatterArrowUp: Command = (view) => {
  const at = caretLine(view);
  if (!at || at.bodyStart === 0 || at.line.from > at.bodyStart) return false;
  if (at.line.from < at.bodyStart) return true;
  const up = view.moveVertically(view.state.selection.main, false).head;
  return !(up < at.pos && up >= at.bodyStart);
};

export const handleHeadingHome: Command = (view) => {
  const at = caretLine(view);
  if (!at || at.textStart === at.line.from) return false;
  dispatchCaret(view, at.textStart);
  return true;
};

/** Before a heading, takes its text into this line and leaves its marker behind. */
export const handleHeadingDelete: Command = (view) => {
  const at = caretLine(view);
  const { doc } = view.state;
  if (!at || at.pos !== at.line.to || at.line.length === 0 || at.line.number === doc.lines) return false;
  const next = doc.line(at.line.number + 1);
  const textStart = headingTextStart(view.state, next);
  if (textStart === next.from) return false;
  dispatchCaret(view, at.pos, { changes: { from: at.pos, to: textStart }, userEvent: 'delete.forward' });
  return true;
};

const backwardDeletions: unknown[] = [deleteCharBackward, deleteGroupBackward, deleteLineBoundaryBackward];

const writerKeys: KeyBinding[] = [
  // By word or line as by character: otherwise those keys would break the hidden front matter.
  ...standardKeymap
    .filter((binding) => backwardDeletions.includes(binding.run))
    .map(({ key, mac }) => ({ key, mac, run: handleHeadingBackspace, shift: handleHeadingBackspace })),
  { key: 'Enter', run: handleHeadingEnter },
  { key: 'ArrowLeft', run: handleHeadingArrowLeft },
  { key: 'ArrowUp', run: handleFrontmatterArrowUp },
  { key: 'Home', run: handleHeadingHome },
  { key: 'Delete', run: handleHeadingDelete },
];

interface CaretLine {
  line: Line;
  /** The caret, or the edge of the line's text when nothing but hidden tags lies between. */
  pos: number;
  /** After the hidden marker of a heading, else the line's start. */
  textStart: number;
  /** After the hidden front matter, else 0. */
  bodyStart: number;
}

/** Where the caret stands; nothing while text is selected. */
function caretLine({ state }: EditorView): CaretLine | null {
  const { head, empty } = state.selection.main;
  if (!empty) return null;
  const line = state.doc.lineAt(head);
  const textStart = headingTextStart(state, line);
  const tags = new ColorLine(state.doc, head);
  const pos =
    tags.over(head, -1) <= textStart ? Math.min(head, textStart) : tags.over(head, 1) === line.to ? line.to : head;
  return { line, pos, textStart, bodyStart: getHiddenFrontmatter(state.doc)?.endOffset ?? 0 };
}

/** In a code block a "#" is no heading, and nothing is hidden. */
function headingTextStart(state: EditorState, line: Line): number {
  const prefix = getHeadingPrefixInfo(line.text);
  return prefix && !isInsideSyntaxCodeBlock({ state }, line.from) ? line.from + prefix.prefixLength : line.from;
}

function dispatchCaret(view: EditorView, caret: number, spec: TransactionSpec = {}): void {
  view.dispatch({ ...spec, selection: EditorSelection.cursor(caret), scrollIntoView: true });
}

/** The nearest place for a caret where the writer sees it: after the hidden text that holds it. */
function visiblePosition(state: EditorState, pos: number): number {
  const at = Math.max(pos, getHiddenFrontmatter(state.doc)?.endOffset ?? 0);
  return Math.max(at, headingTextStart(state, state.doc.lineAt(at)));
}

/**
 * A caret that gets before or into hidden text, say by a click or by moving up, goes on to what follows.
 * So typing starts in the right place from the first key, and an input method is never moved while it composes.
 */
const visibleCaretFilter = EditorState.transactionFilter.of((transaction) => {
  const { startState, selection, docChanged } = transaction;
  if (!selection || docChanged) return transaction;
  const ranges = selection.ranges.map((range) => {
    const pos = range.empty ? visiblePosition(startState, range.head) : range.head;
    return pos === range.head ? range : EditorSelection.cursor(pos);
  });
  if (ranges.every((range, index) => range === selection.ranges[index])) return transaction;
  return [transaction, { selection: EditorSelection.create(ranges, selection.mainIndex) }];
});

/** The same for a caret that no transaction put there, as when a chapter opens at its start. */
function showCaret(view: EditorView): void {
  const { main } = view.state.selection;
  if (main.empty && visiblePosition(view.state, main.head) !== main.head) {
    view.dispatch({ selection: view.state.selection });
  }
}

/**
 * An input method finds a caret in visible text, and no selection. Where it replaces one next to hidden text,
 * the browser splits the text under its hands, and what was composed so far would stay beside the result.
 */
const compositionStart = EditorView.domEventObservers({
  focus: (_event, view) => showCaret(view),
  compositionstart: (_event, view) => {
    if (view.state.selection.ranges.some((range) => !range.empty)) {
      view.dispatch(view.state.replaceSelection(''), { userEvent: 'delete.selection' });
    }
    showCaret(view);
  },
});

/**
 * Typed text that would land in hidden text goes to the first visible place after it, and no deletion joins
 * the first line of the body to the hidden front matter.
 */
export const writerInputGuardFilter = EditorState.transactionFilter.of((transaction) => {
  const { startState } = transaction;
  if (!transaction.docChanged || transaction.annotation(externalSyncAnnotation)) return transaction;
  const edits: { from: number; to: number; insert: Text }[] = [];
  transaction.changes.iterChanges((from, to, _fromB, _toB, insert) => edits.push({ from, to, insert }));
  const { from, to, insert } = edits[0]!;
  const removes = to > from;
  if (removes && from > 0 && from === getHiddenFrontmatter(startState.doc)?.to) {
    const lineBreak = ChangeSet.of({ from, insert: '\n' }, transaction.newDoc.length);
    return [
      transaction,
      { changes: lineBreak, selection: transaction.newSelection.map(lineBreak, 1), sequential: true },
    ];
  }
  if (!transaction.isUserEvent('input.type') || edits.length > 1 || removes) return transaction;
  const target = visiblePosition(startState, from);
  if (target === from) return transaction;
  return {
    changes: { from: target, insert },
    selection: EditorSelection.cursor(target + insert.length),
    scrollIntoView: true,
    userEvent: transaction.annotation(Transaction.userEvent),
  };
});
