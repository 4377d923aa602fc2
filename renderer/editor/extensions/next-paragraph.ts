import { insertNewlineAndIndent } from '@codemirror/commands';
import { EditorSelection, type StateCommand, Text } from '@codemirror/state';
import { stripInlineColorTags } from '#shared/text/color-marks';

const OWN_INDENT_RE = /^\s*\u3000\s*/;

/** Whether a paragraph begins with full-width blanks, as many writers indent by hand. */
export const hasOwnIndent = (line: string): boolean =>
  OWN_INDENT_RE.test(line.startsWith('<') ? stripInlineColorTags(line) : line);

/** Goes on in a next paragraph, indented as this one is: the kit would write ordinary blanks for full-width ones. */
export const beginNextParagraph: StateCommand = ({ state, dispatch }) => {
  const { doc, selection } = state;
  if (!selection.ranges.some(({ from }) => hasOwnIndent(doc.lineAt(from).text))) {
    return insertNewlineAndIndent({ state, dispatch });
  }
  const edit = state.changeByRange(({ from, to }) => {
    const line = doc.lineAt(from);
    const indent = /^\s*/.exec(line.text)![0];
    // A paragraph without a word is left empty.
    const start = from <= line.from + indent.length ? line.from : from;
    const rest = doc.sliceString(to, doc.lineAt(to).to);
    const end = to + rest.length - rest.trimStart().length;
    return {
      changes: { from: start, to: end, insert: Text.of(['', indent]) },
      range: EditorSelection.cursor(start + 1 + indent.length),
    };
  });
  dispatch(state.update(edit, { scrollIntoView: true, userEvent: 'input' }));
  return true;
};
