import type { Extension } from '@codemirror/state';
import { Decoration } from '@codemirror/view';
import type { ExpansionSyntaxOptions } from '#shared/records/expansion';
import { findAllExpansionMatches } from '#shared/text/expansion-prompts';
import { visibleLines, visibleMarks } from '../extensions/visible-marks';

const pendingPrompt = Decoration.mark({ class: 'qv-pending-prompt' });

/** Marks the prompts that wait for their text. Single brackets aren't marked: most of them are only brackets. */
export function expansionHighlightExtension(options: ExpansionSyntaxOptions): Extension {
  if (options.syntax === 'paren') return [];
  return visibleMarks((view) =>
    [...visibleLines(view)].flatMap((line) =>
      findAllExpansionMatches(line.text, options).map(({ from, to }) =>
        pendingPrompt.range(line.from + from, line.from + to),
      ),
    ),
  );
}
