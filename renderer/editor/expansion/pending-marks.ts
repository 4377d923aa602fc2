import type { Extension } from '@codemirror/state';
import { Decoration, type DecorationSet, type EditorView, ViewPlugin, type ViewUpdate } from '@codemirror/view';
import type { ExpansionSyntaxOptions } from '#shared/records/expansion';
import { findAllExpansionMatches } from '#shared/text/expansion-prompts';
import { visibleLines } from '../extensions/visible-lines';

const pendingPrompt = Decoration.mark({ class: 'qv-pending-prompt' });

/** Marks the prompts that wait for their text. Single brackets aren't marked: most of them are only brackets. */
export function expansionHighlightExtension(options: ExpansionSyntaxOptions): Extension {
  if (options.syntax === 'paren') return [];
  const find = (view: EditorView): DecorationSet =>
    Decoration.set(
      [...visibleLines(view)].flatMap((line) =>
        findAllExpansionMatches(line.text, options).map(({ from, to }) =>
          pendingPrompt.range(line.from + from, line.from + to),
        ),
      ),
    );
  return ViewPlugin.fromClass(
    class {
      decorations: DecorationSet;
      constructor(view: EditorView) {
        this.decorations = find(view);
      }
      update({ docChanged, viewportChanged, view }: ViewUpdate) {
        if (docChanged || viewportChanged) this.decorations = find(view);
      }
    },
    { decorations: (plugin) => plugin.decorations },
  );
}
