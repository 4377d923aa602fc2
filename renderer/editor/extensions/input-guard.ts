import {
  ChangeSet,
  EditorSelection,
  EditorState,
  type Extension,
  type Line,
  type SelectionRange,
  type Text,
  Transaction,
} from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { externalSyncAnnotation } from '../external-sync';
import { isInsideSyntaxCodeBlock } from './code-blocks';
import { ColorLine } from './color-tags';
import { getHiddenFrontmatter } from './front-matter-block';
import { getHiddenHeadingPrefixLength, hiddenBlanksEnd } from './heading-levels';

/** Keeps the caret, typing and input methods out of what live preview hides. */
export const inputGuard = (): Extension => [
  visibleCaretFilter,
  composeOverSelection,
  caretInSight,
  writerInputGuardFilter,
];

/** Where a line's text begins for the writer: after the hidden marker of a heading. In a code block "#" is text. */
export function headingTextStart(state: EditorState, line: Line): number {
  const hidden = line.text.slice(0, getHiddenHeadingPrefixLength(line.text));
  if (!hidden || isInsideSyntaxCodeBlock({ state }, line.from)) return line.from;
  return hiddenBlanksEnd(state, line.from + hidden.trimEnd().length, line.from + hidden.length);
}

/** The nearest place for a caret where the writer sees it: after the hidden text that holds it. */
function visiblePosition(state: EditorState, pos: number): number {
  const inBody = Math.max(pos, getHiddenFrontmatter(state.doc)?.endOffset ?? 0);
  const inText = Math.max(inBody, headingTextStart(state, state.doc.lineAt(inBody)));
  const tag = new ColorLine(state.doc, inText).tags.find(({ from, to }) => from < inText && inText < to);
  return tag?.to ?? inText;
}

/**
 * A caret that gets before or into hidden text, say by a click or by moving up, goes on to what follows.
 * So typing starts in the right place from the first key, and an input method is never moved while it composes.
 * Selected text begins after what is hidden before it, too.
 */
const visibleCaretFilter = EditorState.transactionFilter.of((transaction) => {
  const { startState, selection, docChanged } = transaction;
  if (!selection || docChanged) return transaction;
  const ranges = selection.ranges.map((range) => {
    const { anchor, head, empty } = range;
    if (empty) {
      const pos = visiblePosition(startState, head);
      return pos === head ? range : EditorSelection.cursor(pos);
    }
    const start = selectionStart(startState, range);
    if (start === range.from) return range;
    const end = Math.max(start, range.to);
    return anchor < head ? EditorSelection.range(start, end) : EditorSelection.range(end, start);
  });
  if (ranges.every((range, index) => range === selection.ranges[index])) return transaction;
  return [transaction, { selection: EditorSelection.create(ranges, selection.mainIndex) }];
});

/**
 * Front matter would be deleted along unseen, so only "select all" takes it in. Within a heading its text alone
 * is selected: who writes another one keeps the heading.
 */
function selectionStart(state: EditorState, { anchor, head, from, to }: SelectionRange): number {
  if (anchor === 0 && head === state.doc.length) return 0;
  const start = Math.max(from, getHiddenFrontmatter(state.doc)?.endOffset ?? 0);
  const line = state.doc.lineAt(start);
  const text = to <= line.to ? Math.max(start, headingTextStart(state, line)) : start;
  // Before the tags that a colour begins with: from behind them, an input method loses its place.
  return new ColorLine(state.doc, text).over(text, -1);
}

/** The same for a caret that no transaction put there, as when a chapter opens at its start. */
function showCaret(view: EditorView): void {
  const { main } = view.state.selection;
  if (main.empty && visiblePosition(view.state, main.head) !== main.head) {
    view.dispatch({ selection: view.state.selection });
  }
}

const caretInSight = EditorView.domEventObservers({
  focus: (_event, view) => showCaret(view),
  compositionstart: (_event, view) => showCaret(view),
});

/** What is written over a paragraph does not get into the heading after it, where the selection may end. */
function replacedEnd(state: EditorState, from: number, to: number): number {
  const line = state.doc.lineAt(to);
  return from < to && to === line.from && headingTextStart(state, line) > to ? to - 1 : to;
}

/**
 * An input method begins without a selection. Where hidden text or a mark is in one, such as that of a name, the
 * browser splits what takes its place, and what was composed so far would stay beside the result.
 */
export const composeOverSelection = EditorView.domEventObservers({
  compositionstart(_event, view) {
    const { state } = view;
    if (state.selection.main.empty) return;
    const deletion = state.changeByRange(({ from, to }) => ({
      changes: { from, to: replacedEnd(state, from, to) },
      range: EditorSelection.cursor(from),
    }));
    view.dispatch(deletion, { userEvent: 'delete.selection', scrollIntoView: true });
  },
});

/**
 * Typed text that would land in hidden text goes to the first visible place after it, no deletion joins the
 * first line of the body to the hidden front matter, and no line moves up into it.
 */
const writerInputGuardFilter = EditorState.transactionFilter.of((transaction) => {
  const { startState } = transaction;
  if (!transaction.docChanged || transaction.annotation(externalSyncAnnotation)) return transaction;
  const edits: { from: number; to: number; insert: Text }[] = [];
  transaction.changes.iterChanges((from, to, _fromB, _toB, insert) => edits.push({ from, to, insert }));
  const { from, to, insert } = edits[0]!;
  const removes = to > from;
  const frontmatter = getHiddenFrontmatter(startState.doc);
  if (frontmatter && from < frontmatter.endOffset && transaction.isUserEvent('move')) return [];
  if (removes && from > 0 && from === frontmatter?.to) {
    const lineBreak = ChangeSet.of({ from, insert: '\n' }, transaction.newDoc.length);
    return [
      transaction,
      { changes: lineBreak, selection: transaction.newSelection.map(lineBreak, 1), sequential: true },
    ];
  }
  if (!transaction.isUserEvent('input.type') || edits.length > 1) return transaction;
  const target = removes ? from : visiblePosition(startState, from);
  const end = removes ? replacedEnd(startState, from, to) : target;
  if (target === from && end === to) return transaction;
  return {
    changes: { from: target, to: end, insert },
    selection: EditorSelection.cursor(target + insert.length),
    scrollIntoView: true,
    userEvent: transaction.annotation(Transaction.userEvent),
  };
});
