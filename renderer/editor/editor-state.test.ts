import { deleteLine, undoDepth } from '@codemirror/commands';
import { foldEffect, foldedRanges, syntaxTree } from '@codemirror/language';
import type { TransactionSpec } from '@codemirror/state';
import { EditorView, keymap } from '@codemirror/view';
import { expect, test } from 'vitest';
import { createNovelEditorState, reconfigureNovelEditor } from './editor-state';

const switches = { livePreview: true, firstLineIndent: true, typewriterMode: false, pluginExtensions: [] };
const state = createNovelEditorState({ ...switches, initialContent: '# 一\n二', onDocChanged() {} });

test('the shortcut of the reference shelf deletes no line', () => {
  const bindings = state.facet(keymap).flat();
  expect(bindings.length).toBeGreaterThan(50);
  expect(bindings.filter(({ run }) => run === deleteLine)).toEqual([]);
});

test('what a word processor writes for line breaks and pictures is not pasted', () => {
  const filters = state.facet(EditorView.clipboardInputFilter);
  expect(filters.reduce((text, filter) => filter(text, state), '甲\v乙\u2028\uFFFC\0丙')).toBe('甲\n乙\n丙');
});

test('a change of the settings leaves folds, undo steps and the parsed text', () => {
  const edited = state.update({ changes: { from: 5, insert: '三' }, effects: foldEffect.of({ from: 3, to: 5 }) }).state;
  let changed = edited;
  const dispatch = (spec: TransactionSpec) => {
    changed = edited.update(spec).state;
  };
  reconfigureNovelEditor({ dispatch } as unknown as EditorView, { ...switches, livePreview: false });
  expect(changed.facet(keymap).flat().length).toBeLessThan(edited.facet(keymap).flat().length);
  expect([foldedRanges(changed).size, undoDepth(changed)]).toEqual([1, 1]);
  expect(syntaxTree(changed)).toBe(syntaxTree(edited));
});
