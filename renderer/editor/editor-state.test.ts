import { deleteLine } from '@codemirror/commands';
import { keymap } from '@codemirror/view';
import { expect, test } from 'vitest';
import { createEditorCompartments, createNovelEditorState } from './editor-state';

test('the shortcut of the reference shelf deletes no line', () => {
  const state = createNovelEditorState({
    initialContent: '一\n二',
    compartments: createEditorCompartments(),
    livePreview: true,
    firstLineIndent: true,
    typewriterMode: false,
    onDocChanged() {},
  });
  const bindings = state.facet(keymap).flat();
  expect(bindings.length).toBeGreaterThan(50);
  expect(bindings.filter(({ run }) => run === deleteLine)).toEqual([]);
});
