import type { Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { stripInlineColorTags } from '#shared/text/color-marks';
import { sliceWithColors } from './color-tags';

/** What was copied last in this window. */
const copied = { text: '', colored: '' };

/** Copied text goes into the world without the tags of its colours; pasted into a manuscript again, it keeps them. */
export const colorClipboard: Extension = [
  EditorView.clipboardOutputFilter.of((text, { doc, selection }) => {
    const pieces = selection.ranges.filter((range) => !range.empty);
    // Without a selection the kit copies the line, and knows it again by its text.
    if (pieces.length === 0) return stripInlineColorTags(text);
    copied.colored = pieces.map((range) => sliceWithColors(doc, range)).join('\n');
    copied.text = stripInlineColorTags(copied.colored);
    return copied.text;
  }),
  EditorView.clipboardInputFilter.of((text) => (text.replace(/\r\n?/g, '\n') === copied.text ? copied.colored : text)),
];
