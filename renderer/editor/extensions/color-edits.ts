import {
  ChangeSet,
  type ChangeSpec,
  EditorSelection,
  EditorState,
  type Text,
  type Transaction,
} from '@codemirror/state';
import { findLooseColorTags, stripInlineColorTags } from '#shared/text/color-marks';
import type { TextRange } from '#shared/text/cut';
import { externalSyncAnnotation } from '../external-sync';
import { ColorLine, tagsBetween } from './color-tags';

/**
 * Keeps the hidden tags of coloured text whole under every edit. What is typed or deleted changes the
 * visible characters exactly as it would without any tags; a pair keeps or loses both its tags, an empty
 * pair goes, and a line break ends the colour and begins it again on the next line.
 */
export const colorEditFilter = EditorState.transactionFilter.of((transaction) => {
  if (!transaction.docChanged || transaction.annotation(externalSyncAnnotation)) return transaction;
  // Colours and heading levels are written whole by their own commands.
  if (transaction.isUserEvent('input.format')) return transaction;
  const changes = mendTags(transaction);
  if (!changes) return transaction;
  const { newDoc, newSelection } = transaction;
  // Writing goes on in the colour of the character before the caret, or after it at a line's start.
  const moved = (pos: number) => changes.mapPos(pos, newDoc.lineAt(pos).from === pos ? 1 : -1);
  const ranges = newSelection.ranges.map((range) => EditorSelection.range(moved(range.anchor), moved(range.head)));
  return [
    transaction,
    { changes, selection: EditorSelection.create(ranges, newSelection.mainIndex), sequential: true },
  ];
});

/** One change of a transaction: what it took from the old text, and what now stands there in the new one. */
interface Edit {
  fromA: number;
  toA: number;
  fromB: number;
  toB: number;
  inserted: Text;
}

/** What to change after a transaction so that all tags are whole again; null for nothing. */
function mendTags(transaction: Transaction): ChangeSet | null {
  const edits: Edit[] = [];
  transaction.changes.iterChanges((fromA, toA, fromB, toB, inserted) => {
    edits.push({ fromA, toA, fromB, toB, inserted });
  });
  const { doc } = transaction.startState;
  const isColored = (pos: number) => doc.lineAt(pos).text.includes('data-qv-color=');
  const bringsTags = (inserted: Text) => isPasted(transaction) && SPAN_RE.test(inserted.toString());
  if (!edits.some((edit) => isColored(edit.fromA) || isColored(edit.toA) || bringsTags(edit.inserted))) return null;

  const { newDoc } = transaction;
  /** What the writer sees of the lines that were edited. */
  const visible = (changes: ChangeSet) => {
    const text = changes.apply(newDoc);
    return edits.flatMap(({ fromB, toB }) => {
      const from = text.lineAt(changes.mapPos(fromB, -1)).from;
      const { to } = text.lineAt(changes.mapPos(toB, 1));
      return text.sliceString(from, to).split('\n').map(stripInlineColorTags);
    });
  };
  const changes = writeTags(transaction, edits, true);
  const shown = visible(changes);
  if (shown.some((line) => SPAN_RE.test(line))) {
    // A span tag typed as text may have taken a hidden tag for its partner. The text comes first:
    // then the colours of its line go.
    const plain = writeTags(transaction, edits, false);
    if (visible(plain).join('\n') !== shown.join('\n')) return plain;
  }
  return changes.empty ? null : changes;
}

/** Only then a tag without its partner is half of a colour; by hand it is text. */
const isPasted = (transaction: Transaction) =>
  ['input.paste', 'input.drop', 'move'].some((event) => transaction.isUserEvent(event));

const SPAN_RE = /<\/?span/i;

/** The blanks and marks that make a line a paragraph, a quote, a list item or a heading stand in front of its colour. */
const LINE_MARKS_RE = /^(?:[ \t\u3000>]|[-*+][ \t]|\d+[.)][ \t]|#{1,6}[ \t])*/;

/**
 * Writes the tags anew around each edit, from the visible character before it to the one after it; or,
 * without colours, takes them out of the lines that were edited.
 */
function writeTags(transaction: Transaction, edits: Edit[], colored: boolean): ChangeSet {
  const { newDoc, startState } = transaction;
  const changes: ChangeSpec[] = [];
  /** How far the old text has been seen to. */
  let seen = 0;
  for (const [index, edit] of edits.entries()) {
    const { fromA, toA, fromB, toB, inserted } = edit;
    const { from, to } = visibleDeletion(transaction, edit);
    const before = new ColorLine(startState.doc, from);
    const after = new ColorLine(startState.doc, to);
    const start = Math.max(seen, colored ? before.over(from, -1) : before.from);
    const end = Math.min(edits[index + 1]?.fromA ?? after.to, colored ? after.over(to, 1) : after.to);
    seen = end;

    let done = start - fromA + fromB;
    let open = before.colorsAt(start);
    let tags = '';
    const turnTo = (colors: string[]) => {
      if (colored) tags += tagsBetween(open, colors);
      open = colors;
    };
    /** Keeps a stretch of the new text. Between the stretches stand the tags that are due and nothing else. */
    const keep = (keepFrom: number, keepTo: number) => {
      if (newDoc.sliceString(done, keepFrom) !== tags) changes.push({ from: done, to: keepFrom, insert: tags });
      done = keepTo;
      tags = '';
    };

    for (const run of before.visible(start, from)) keep(run.from - fromA + fromB, run.to - fromA + fromB);
    const around = before.colorsAt(from);
    let pos = fromB;
    for (const [lineIndex, text] of [...inserted.iterLines()].entries()) {
      let textFrom = pos;
      if (lineIndex > 0) {
        turnTo([]);
        textFrom += LINE_MARKS_RE.exec(text)![0].length;
        keep(pos - 1, textFrom);
      }
      const loose = isPasted(transaction) ? findLooseColorTags(text) : [];
      for (const tag of [...loose, { from: text.length, to: text.length }]) {
        if (pos + tag.from > textFrom) {
          turnTo(around);
          keep(textFrom, pos + tag.from);
        }
        textFrom = Math.max(textFrom, pos + tag.to);
      }
      pos += text.length + 1;
    }
    for (const run of after.visible(to, end)) keep(run.from - toA + toB, run.to - toA + toB);
    turnTo(after.colorsAt(end));
    keep(end - toA + toB, end - toA + toB);
  }
  return ChangeSet.of(changes, newDoc.length);
}

/**
 * What an edit deletes of the old text. Backspace and Delete always take something that the writer sees:
 * where they would only hit tags, the character behind these.
 */
function visibleDeletion(transaction: Transaction, { fromA, toA, inserted }: Edit): TextRange {
  const { doc } = transaction.startState;
  const line = new ColorLine(doc, fromA);
  const hitsOnlyTags = toA > fromA && inserted.length === 0 && line.over(fromA, 1) >= toA;
  if (hitsOnlyTags && transaction.isUserEvent('delete.backward')) {
    const at = line.over(fromA, -1);
    return { from: at === line.from ? Math.max(0, at - 1) : line.next(at, false), to: toA };
  }
  if (hitsOnlyTags && transaction.isUserEvent('delete.forward')) {
    const at = line.over(toA, 1);
    return { from: fromA, to: at === line.to ? Math.min(doc.length, at + 1) : line.next(at, true) };
  }
  return { from: fromA, to: toA };
}
