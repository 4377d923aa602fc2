import type { EditorState } from '@codemirror/state';
import type { ExpansionMatch, ExpansionSyntaxOptions } from '#shared/records/expansion';
import { withoutColorTags } from '#shared/text/color-marks';
import {
  enclosingExpansionPair,
  expansionSelection,
  findNextExpansionMatch,
  parsePair,
} from '#shared/text/expansion-prompts';

/** A prompt in the text, as it was when it was found. */
export interface ExpansionBracketTarget extends ExpansionMatch {
  /** The text of the range, brackets included. Only where exactly this still stands may anything replace it. */
  originalSlice: string;
}

/** All that is asked of a view, so that tests need none. */
interface Shown {
  readonly state: EditorState;
}

/** The prompt that the writer means with the selection, or with the caret inside it. */
export function findExpansionTargetInView(
  { state }: Shown,
  options: ExpansionSyntaxOptions,
): ExpansionBracketTarget | null {
  const { ranges, main } = state.selection;
  if (ranges.length > 1) return null;
  if (main.empty) {
    const line = state.doc.lineAt(main.head);
    const match = withPrefixToo(options, (syntax) => enclosingExpansionPair(line.text, main.head - line.from, syntax));
    return targetAt(state, match, line.from);
  }
  // The brackets may have been left out of the selection.
  const start = Math.max(0, main.from - 2);
  const around = state.sliceDoc(start, Math.min(state.doc.length, main.to + 2));
  const match = withPrefixToo(options, (syntax) =>
    expansionSelection(around, main.from - start, main.to - start, syntax),
  );
  return targetAt(state, match, start);
}

/** A selected pair of brackets, in whatever syntax. */
export function findExplicitBracketTargetInView(
  { state }: Shown,
  from: number,
  to: number,
  { prefix }: ExpansionSyntaxOptions,
): ExpansionBracketTarget | null {
  const selected = state.sliceDoc(Math.max(0, Math.min(from, to)), Math.max(from, to));
  const text = selected.trim();
  const match =
    parsePair(text, 0, text.length, { syntax: 'prefixed', prefix }) ??
    parsePair(text, 0, text.length, { syntax: 'double' }) ??
    parsePair(text, 0, text.length, { syntax: 'paren' });
  const blanks = selected.length - selected.trimStart().length;
  return targetAt(state, match, Math.max(0, Math.min(from, to)) + blanks);
}

/** The next prompt after the caret, or after the selected one; behind the last comes the first. */
export function findNextExpansionTargetInView(
  { state }: Shown,
  options: ExpansionSyntaxOptions,
): ExpansionBracketTarget | null {
  const { empty, head, to } = state.selection.main;
  return targetAt(state, findNextExpansionMatch(state.doc.toString(), empty ? head : to - 1, options), 0);
}

/** The prompt after edits elsewhere. Of several that read the same, it is the nearest. */
export function findTargetAgain({ state }: Shown, target: ExpansionBracketTarget): ExpansionBracketTarget | null {
  const text = state.doc.toString();
  const { originalSlice } = target;
  const distance = (at: number) => (at < 0 ? Number.POSITIVE_INFINITY : Math.abs(at - target.from));
  const before = text.lastIndexOf(originalSlice, target.from);
  const after = text.indexOf(originalSlice, target.from);
  const from = distance(before) <= distance(after) ? before : after;
  return from < 0 ? null : { ...target, from, to: from + originalSlice.length };
}

export function formatExpansionCursorHint({ syntax, prefix }: ExpansionSyntaxOptions): string {
  if (syntax === 'prefixed') return `请将光标置于 (${prefix}: 提示) 括号内再触发扩写`;
  if (syntax === 'double') return '请将光标置于 ((提示)) 双括号内再触发扩写';
  return '请将光标置于 (提示) 括号内或选中整对括号';
}

/** Whoever uses double brackets may have prompts with a prefix from before. */
const withPrefixToo = (
  options: ExpansionSyntaxOptions,
  find: (options: ExpansionSyntaxOptions) => ExpansionMatch | null,
) => find(options) ?? (options.syntax === 'double' ? find({ ...options, syntax: 'prefixed' }) : null);

function targetAt(state: EditorState, match: ExpansionMatch | null, offset: number): ExpansionBracketTarget | null {
  if (!match) return null;
  const from = match.from + offset;
  const to = match.to + offset;
  return { from, to, prompt: withoutColorTags(match.prompt), originalSlice: state.sliceDoc(from, to) };
}
