import { deleteLine } from '@codemirror/commands';
import { EditorView, keymap } from '@codemirror/view';
import { expect, test } from 'vitest';
import { createEditorCompartments, createNovelEditorState } from './editor-state';

const state = createNovelEditorState({
  initialContent: '一\n二',
  compartments: createEditorCompartments(),
  livePreview: true,
  firstLineIndent: true,
  typewriterMode: false,
  onDocChanged() {},
});

test('the shortcut of the reference shelf deletes no line', () => {
  const bindings = state.facet(keymap).flat();
  expect(bindings.length).toBeGreaterThan(50);
  expect(bindings.filter(({ run }) => run === deleteLine)).toEqual([]);
});

test('a line break from a word processor is pasted as one', () => {
  const filters = state.facet(EditorView.clipboardInputFilter);
  expect(filters.reduce((text, filter) => filter(text, state), '甲\v乙\u2028丙')).toBe('甲\n乙\n丙');
});
