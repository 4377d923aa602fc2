import {
  copyLineDown,
  deleteLine,
  isolateHistory,
  selectParentSyntax,
  toggleComment,
  undoDepth,
  undoSelection,
} from '@codemirror/commands';
import { foldEffect, foldedRanges, syntaxTree } from '@codemirror/language';
import type { Transaction, TransactionSpec } from '@codemirror/state';
import { EditorView, keymap } from '@codemirror/view';
import { describe, expect, test } from 'vitest';
import { createNovelEditorState, reconfigureNovelEditor } from './editor-state';

const switches = { livePreview: true, firstLineIndent: true, typewriterMode: false, pluginExtensions: [] };
const state = createNovelEditorState({ ...switches, initialContent: '# 一\n二', onDocChanged() {} });

test('the shortcut of the reference shelf deletes no line, and no key for program code touches one', () => {
  const bindings = state.facet(keymap).flat();
  expect(bindings.length).toBeGreaterThan(50);
  for (const command of [deleteLine, toggleComment, selectParentSyntax, undoSelection])
    expect(bindings.filter(({ run }) => run === command)).toEqual([]);
});

test('on a Mac, selecting a paragraph does not double it', () => {
  const bindings = state.facet(keymap).flat();
  expect(bindings.find(({ run }) => run === copyLineDown)).toMatchObject({ linux: 'Shift-Alt-ArrowDown' });
  expect(bindings.find(({ run, key, mac }) => run === copyLineDown && (key || mac))).toBeUndefined();
});

test.each([
  ['what a word processor writes for line breaks and pictures', '甲\v乙\u2028\uFFFC\0丙\f丁', '甲\n乙\n丙\n丁'],
  ['what a website has between words', '林\u200B舟\uFEFF走', '林舟走'],
  ['what a PDF has for common characters', '⼀⼈推⻔，窗⼾', '一人推门，窗户'],
])('%s is not pasted', (_, copied, pasted) => {
  const filters = state.facet(EditorView.clipboardInputFilter);
  expect(filters.reduce((text, filter) => filter(text, state), copied)).toBe(pasted);
});

test('undoing passes over a word that was given up in an input method', () => {
  const view = { state, dispatch: (transaction: Transaction) => (view.state = transaction.state) };
  const written = { changes: { from: 5, insert: '三' }, annotations: isolateHistory.of('full') };
  for (const spec of [written, { changes: { from: 6, insert: 'n' } }, { changes: { from: 6, to: 7 } }]) {
    view.dispatch(view.state.update(spec));
  }
  const bindings = state.facet(keymap).flat();
  bindings.find(({ key }) => key === 'Mod-z')!.run!(view as unknown as EditorView);
  expect(view.state.doc.eq(state.doc)).toBe(true);
});

describe('a heading with coloured words', () => {
  const red = (text: string) => `<span data-qv-color="red">${text}</span>`;
  const open = (initialContent: string, anchor: number, head = anchor) =>
    createNovelEditorState({ ...switches, initialContent, initialSelection: { anchor, head }, onDocChanged() {} });

  test('takes its marker along when its section is deleted', () => {
    const section = `# 题\n${red('文')}\n`;
    const view = {
      state: open(section + red('后'), 2, section.length),
      dispatch: (edit: Transaction) => (view.state = edit.state),
    };
    const bindings = view.state.facet(keymap).flat();
    bindings.some(({ key, run }) => key === 'Delete' && run?.(view as unknown as EditorView));
    expect(String(view.state.doc)).toBe(red('后'));
  });

  test('stays one when lines are pasted before it', () => {
    const heading = `# ${red('题')}`;
    const state = open(heading, heading.indexOf('题'));
    const pasted = state.update(state.replaceSelection(state.toText('文\n')), { userEvent: 'input.paste' });
    expect(String(pasted.newDoc)).toBe(`文\n${heading}`);
  });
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
