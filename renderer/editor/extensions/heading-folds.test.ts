// @vitest-environment happy-dom
import { foldEffect, foldedRanges, forceParsing } from '@codemirror/language';
import { EditorState } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { expect, test } from 'vitest';
import { manuscriptLanguage } from '../manuscript-language';
import { headingFolds } from './heading-folds';

test.each<[string[], number, number | null]>([
  [['# A', 'x', '## B', 'y', '# C'], 1, 4],
  [['# A', 'x', '## B', 'y', '# C'], 3, 4],
  [['# A', 'x', '## B', 'y', '# C'], 5, null],
  [['### A', 'x', '#### B', 'y'], 1, 2],
  [['## A', '# B', 'x'], 1, null],
  [['# A', '```js', '# no', '``` no', '~~~', '```', '# B'], 1, 6],
  [['# A', '```', '# no', 'x'], 3, null],
  [['# A', '```', '# no', 'x'], 1, 4],
  [['# A', '```行内``` x', '# B'], 1, 2],
  [['文', 'x'], 1, null],
])('in %j the button of line %i folds up to line %j', (lines, heading, last) => {
  const view = new EditorView({ doc: lines.join('\n'), extensions: [manuscriptLanguage(), headingFolds()] });
  forceParsing(view, view.state.doc.length, 5000);
  const button = view.contentDOM.children[heading - 1]!.querySelector<HTMLElement>('button:not([disabled])');
  expect(button === null).toBe(last === null);
  button?.dispatchEvent(new MouseEvent('mousedown'));
  const folds: number[] = [];
  foldedRanges(view.state).between(0, view.state.doc.length, (from, to) => {
    folds.push(...[from, to].map((pos) => view.state.doc.lineAt(pos).number));
  });
  expect(folds).toEqual(last === null ? [] : [heading, last]);
});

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
  { edit: 'the heading joined to the hidden text', changes: { from: 2, to: HEADING_END + 1, insert: '火' }, folds: 0 },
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

test('the last words of hidden text are shown when they are found', () => {
  const found = { anchor: HEADING_END + 1, head: SECTION_END };
  expect(foldedRanges(folded().update({ selection: found }).state).size).toBe(0);
  expect(foldedRanges(folded().update({ selection: { anchor: 0, head: DOC.length } }).state).size).toBe(1);
});
