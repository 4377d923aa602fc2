import { EditorState } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { expect, test } from 'vitest';
import { beginNextParagraph, hasOwnIndent, headingWithoutIndent, singleIndent } from './next-paragraph';

test.each([
  ['\u3000\u3000甲|', '\u3000\u3000甲\n\u3000\u3000|'],
  ['\u3000\u3000甲|\u3000\u3000乙', '\u3000\u3000甲\n\u3000\u3000|乙'],
  ['\u3000\u3000|', '\n\u3000\u3000|'],
  ['|\u3000\u3000甲', '\n\u3000\u3000|甲'],
  ['\u3000|\u3000甲', '\n\u3000\u3000|甲'],
  ['  甲|', '  甲\n  |'],
  ['\u2003\u2003甲|', '\u2003\u2003甲\n\u2003\u2003|'],
  ['甲|乙', '甲\n|乙'],
])('%j goes on as %j', (text, expected) => {
  const state = EditorState.create({ doc: text.replace('|', ''), selection: { anchor: text.indexOf('|') } });
  let shown = '';
  beginNextParagraph({
    state,
    dispatch({ state: { doc, selection } }) {
      const { head } = selection.main;
      shown = `${doc.sliceString(0, head)}|${doc.sliceString(head)}`;
    },
  });
  expect(shown).toBe(expected);
});

test.each([
  ['\u3000\u3000|', '\u3000\u3000甲\n\u3000\u3000乙', '甲\n\u3000\u3000乙'],
  ['\u3000\u3000|', '<span data-qv-color="red">\u3000\u3000甲</span>', '<span data-qv-color="red">甲</span>'],
  ['\u3000\u3000他说|', '\u3000\u3000甲', '\u3000\u3000甲'],
  // CodeMirror puts a line that was copied as a whole above this one, and recognises it by its text.
  ['\u3000\u3000|甲', '\u3000\u3000甲', '\u3000\u3000甲'],
  ['|', '\u3000\u3000甲', '\u3000\u3000甲'],
  ['\u3000|', '\u3000甲', '\u3000甲'],
  ['\u3000\u3000|', '\u3000\u3000', '\u3000\u3000'],
])('at %j, %j is pasted as %j', (text, copied, pasted) => {
  const selection = { anchor: text.indexOf('|') };
  const state = EditorState.create({ doc: text.replace('|', ''), selection, extensions: singleIndent });
  expect(state.facet(EditorView.clipboardInputFilter)[0]!(copied, state)).toBe(pasted);
});

test.each([
  ['\u3000\u3000##', '## '],
  ['    #', '# '],
  ['\u3000\u3000甲#', '\u3000\u3000甲# '],
])('a blank typed behind %j makes %j', (doc, expected) => {
  const state = EditorState.create({ doc, extensions: headingWithoutIndent });
  const at = doc.length;
  const typed = { changes: { from: at, insert: ' ' }, selection: { anchor: at + 1 }, userEvent: 'input.type' };
  const { newDoc, newSelection } = state.update(typed);
  expect([String(newDoc), newSelection.main.head]).toEqual([expected, expected.length]);
});

test('blanks in a colour indent a paragraph too', () => {
  expect(hasOwnIndent('<span data-qv-color="red">\u3000\u3000甲</span>')).toBe(true);
  expect(hasOwnIndent('甲\u3000\u3000乙')).toBe(false);
});
