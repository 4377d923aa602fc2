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

test('what a word processor writes for line breaks and pictures is not pasted', () => {
  const filters = state.facet(EditorView.clipboardInputFilter);
  expect(filters.reduce((text, filter) => filter(text, state), '甲\v乙\u2028\uFFFC\0丙')).toBe('甲\n乙\n丙');
});
