import { EditorSelection, EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import type { ExpansionSyntax } from '#shared/records/settings';
import { findExpansionTargetInView, findExplicitBracketTargetInView, findNextExpansionTargetInView } from './targets';

/** The text with its selection, which is written between "[" and "]"; "|" is a caret. */
function shown(marked: string) {
  const doc = marked.replace(/[[\]|]/g, '');
  const anchor = marked.search(/[[|]/);
  const end = marked.indexOf(']');
  const selection = EditorSelection.single(anchor, end < 0 ? anchor : end - 1);
  return { state: EditorState.create({ doc, selection }) };
}

test.each<[string, ExpansionSyntax, string | null]>([
  ['他|((写雨))', 'double', null],
  ['他(|(写雨))', 'double', '((写雨))'],
  ['他((写雨)|)', 'double', '((写雨))'],
  ['他((写雨))|', 'double', null],
  ['甲\n乙（（写|雨））', 'double', '（（写雨））'],
  ['(AI: 写|雨)', 'double', '(AI: 写雨)'],
  ['(写|雨)', 'double', null],
  ['(写|雨)', 'paren', '(写雨)'],
  ['(AI: 写(小|)雨)', 'prefixed', '(AI: 写(小)雨)'],
  ['甲(([写雨]))', 'double', '((写雨))'],
  ['甲(([写雨]))', 'paren', '(写雨)'],
  ['甲[((写雨))]乙', 'double', '((写雨))'],
  ['甲[乙]', 'double', null],
])('the caret or selection in %s (%s) means %s', (text, syntax, meant) => {
  const view = shown(text);
  const target = findExpansionTargetInView(view, { syntax, prefix: 'AI' });
  expect(target?.originalSlice ?? null).toBe(meant);
  if (target) expect(view.state.sliceDoc(target.from, target.to)).toBe(meant);
});

test('several selections mean nothing', () => {
  const ranges = EditorSelection.create([EditorSelection.cursor(3), EditorSelection.cursor(4)]);
  const state = EditorState.create({
    doc: '((写雨))',
    selection: ranges,
    extensions: EditorState.allowMultipleSelections.of(true),
  });
  expect(findExpansionTargetInView({ state }, { syntax: 'double' })).toBeNull();
});

test.each([
  ['甲[\n ((写雨)) \n]乙', '写雨'],
  ['甲[(AI：写雨)]', '写雨'],
  ['甲[(写\n雨)]', '写\n雨'],
  ['甲[((写<span data-qv-color="red">雨</span>))]', '写雨'],
  ['甲[乙(写雨)]', undefined],
])('the selected brackets in %j', (text, prompt) => {
  const view = shown(text);
  const { anchor, head } = view.state.selection.main;
  expect(findExplicitBracketTargetInView(view, head, anchor, { prefix: 'AI' })?.prompt).toBe(prompt);
});

test.each([
  ['|((甲))((乙))', '乙'],
  ['[((甲))]((乙))((丙))', '乙'],
  ['((甲))[((乙))]', '甲'],
  ['字|((甲))', '甲'],
  ['字|', undefined],
])('after %s comes %s', (text, prompt) => {
  expect(findNextExpansionTargetInView(shown(text), { syntax: 'double' })?.prompt).toBe(prompt);
});
