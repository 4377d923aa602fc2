import { EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { beginNextParagraph, hasOwnIndent } from './next-paragraph';

test.each([
  ['\u3000\u3000甲|', '\u3000\u3000甲\n\u3000\u3000|'],
  ['\u3000\u3000甲|\u3000\u3000乙', '\u3000\u3000甲\n\u3000\u3000|乙'],
  ['\u3000\u3000|', '\n\u3000\u3000|'],
  ['|\u3000\u3000甲', '\n\u3000\u3000|甲'],
  ['\u3000|\u3000甲', '\n\u3000\u3000|甲'],
  ['  甲|', '  甲\n  |'],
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

test('blanks in a colour indent a paragraph too', () => {
  expect(hasOwnIndent('<span data-qv-color="red">\u3000\u3000甲</span>')).toBe(true);
  expect(hasOwnIndent('甲\u3000\u3000乙')).toBe(false);
});
