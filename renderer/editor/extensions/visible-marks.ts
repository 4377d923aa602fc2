import { syntaxTree } from '@codemirror/language';
import type { Extension, Line, Range } from '@codemirror/state';
import { Decoration, EditorView, ViewPlugin, type ViewUpdate } from '@codemirror/view';

/**
 * Marks in the visible text. They are found anew when the text, what the parser knows of it or the visible part has
 * changed, or else when `isDue`. The caret passes those with `atomic` in their specification in one step.
 */
export function visibleMarks(
  find: (view: EditorView) => Range<Decoration>[],
  isDue: (update: ViewUpdate) => boolean = () => false,
): Extension {
  const marksOf = (view: EditorView) => {
    const found = find(view);
    const atomic = found.filter(({ value }) => value.spec.atomic);
    return { decorations: Decoration.set(found, true), atomic: Decoration.set(atomic, true) };
  };
  return ViewPlugin.define(
    (view) => ({
      marks: marksOf(view),
      update(update: ViewUpdate) {
        const { docChanged, viewportChanged, state, startState, view } = update;
        // The text is parsed in the background, so after a jump its syntax is known only a moment later.
        const isParsed = syntaxTree(state) !== syntaxTree(startState);
        if (docChanged || viewportChanged || isParsed || isDue(update)) this.marks = marksOf(view);
      },
    }),
    {
      decorations: ({ marks }) => marks.decorations,
      provide: (plugin) => EditorView.atomicRanges.of((view) => view.plugin(plugin)?.marks.atomic ?? Decoration.none),
    },
  );
}

/** Each visible line once, in order. */
export function* visibleLines({ state, visibleRanges }: EditorView): Generator<Line> {
  // An empty text has a line, but no range.
  if (state.doc.length === 0) yield state.doc.line(1);
  let next = 0;
  for (const { from, to } of visibleRanges) {
    for (let pos = Math.max(from, next); pos <= to; pos = next) {
      const line = state.doc.lineAt(pos);
      yield line;
      next = line.to + 1;
    }
  }
}
