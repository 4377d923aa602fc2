import { foldEffect, foldedRanges } from '@codemirror/language';
import { EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { headingFolds } from './heading-folds';

const DOC = '# 灯\n风\n# 雨';
const HEADING_END = 3;
const SECTION_END = 5;
const folded = () =>
  EditorState.create({ doc: DOC, extensions: headingFolds() }).update({
    effects: foldEffect.of({ from: HEADING_END, to: SECTION_END }),
  }).state;

test.each([
  { edit: 'a word more in the heading', changes: { from: HEADING_END, insert: '火' }, folds: 1 },
  { edit: 'a paragraph after the heading', changes: { from: HEADING_END, insert: '\n' }, folds: 0 },
  { edit: 'no heading any more', changes: { from: 0, to: 2 }, folds: 0 },
])('text stays folded under a heading only: $edit', ({ changes, folds }) => {
  expect(foldedRanges(folded().update({ changes }).state).size).toBe(folds);
});

test.each([
  { press: 'a click behind the pill', anchor: SECTION_END, selected: [HEADING_END, HEADING_END] },
  { press: 'a drawn mouse along the heading', anchor: 2, selected: [2, HEADING_END] },
  { press: 'a drawn mouse from below', anchor: DOC.length, selected: [DOC.length, SECTION_END] },
])('hidden text is neither written nor selected unseen: $press', ({ anchor, selected }) => {
  const selection = { anchor, head: SECTION_END };
  const { main } = folded().update({ selection, userEvent: 'select.pointer' }).state.selection;
  expect([main.anchor, main.head]).toEqual(selected);
});
