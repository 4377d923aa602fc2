import { type EditorState, StateField, type Text } from '@codemirror/state';
import { Decoration, type DecorationSet, EditorView } from '@codemirror/view';
import { frontMatterLineCount } from '#shared/text/front-matter';

/** Each key asks for the end several times, and a search for each place that it finds. */
const ends = new WeakMap<Text, number>();

/** The start of the text after the front matter; 0 when there is none. */
export function frontMatterEnd(doc: Text): number {
  const known = ends.get(doc);
  if (known !== undefined) return known;
  const lines = frontMatterLineCount(doc.lines, (index) => doc.line(index + 1).text);
  const end = lines > 0 ? Math.min(doc.line(lines).to + 1, doc.length) : 0;
  ends.set(doc, end);
  return end;
}

/**
 * The start of the text that live preview shows. Front matter is shown too when nothing follows it, so that there is
 * always a line to write on.
 */
export function bodyStart(doc: Text): number {
  const end = frontMatterEnd(doc);
  return doc.lineAt(end).from === end ? end : 0;
}

/** This is a state field because CodeMirror does not let view plugins replace line breaks. */
export const hiddenFrontMatter = StateField.define<DecorationSet>({
  create: ({ doc }) => hide(doc),
  update: (hidden, { docChanged, newDoc }) => (docChanged ? hide(newDoc) : hidden),
  provide: (field) => [
    EditorView.decorations.from(field),
    EditorView.atomicRanges.of((view) => view.state.field(field)),
  ],
});

/** Whether front matter, the markers of headings and the tags of colours are hidden. */
export const isLivePreview = (state: EditorState) => state.field(hiddenFrontMatter, false) !== undefined;

const block = Decoration.replace({ block: true });

function hide(doc: Text): DecorationSet {
  const start = bodyStart(doc);
  return start > 0 ? Decoration.set(block.range(0, start - 1)) : Decoration.none;
}
