// @vitest-environment happy-dom
import { redo, undo } from '@codemirror/commands';
import { EditorView } from '@codemirror/view';
import { describe, expect, test, vi } from 'vitest';
import type { TextOnDemand } from '../state/open-document';
import { BufferSync } from './buffer-sync';
import { createNovelEditorState } from './editor-state';

function open(content: string) {
  const buffer = { content };
  const hand = vi.fn((text: TextOnDemand) => {
    buffer.content = String(text);
  });
  const state = createNovelEditorState({
    initialContent: content,
    livePreview: true,
    firstLineIndent: true,
    typewriterMode: false,
    pluginExtensions: [],
    onDocChanged: (update) => sync.edited(update),
  });
  const view = new EditorView({ state, parent: document.body });
  const sync = new BufferSync(view, content, hand);
  const type = (at: number, insert: string) =>
    view.dispatch({ changes: { from: at, insert }, userEvent: 'input.type' });
  const changeElsewhere = (text: string) => {
    buffer.content = text;
    sync.follow(buffer);
  };
  const restore = (text: string) => {
    sync.restore(text);
    changeElsewhere(text);
  };
  return { view, buffer, hand, type, changeElsewhere, restore };
}

test.each([
  ['those of another system', '一\r\n二\r\n三\r\n', '一字\r\n二\r\n三\r\n'],
  ['a mixture, of which most lines keep theirs', '一\r\n二\n三\r\n', '一字\r\n二\r\n三\r\n'],
  ['none', '一', '一字'],
])(
  'a file with line breaks like %s keeps them, and undoing everything gives back exactly the file',
  (_, before, after) => {
    const { view, buffer, type } = open(before);
    type(1, '字');
    expect(buffer.content).toBe(after);
    undo(view);
    expect(buffer.content).toBe(before);
  },
);

test('the invisible mark at the beginning of a file stays there, whatever is written before the first word', () => {
  const { view, buffer, type, changeElsewhere } = open('\uFEFF雪落了。\r\n');
  expect(view.state.doc.toString()).toBe('雪落了。\n');
  type(0, '夜里，');
  expect(buffer.content).toBe('\uFEFF夜里，雪落了。\r\n');
  changeElsewhere('\uFEFF雪落了。\r\n天亮了。');
  expect(view.state.doc.toString()).toBe('雪落了。\n天亮了。');
});

describe('a change made elsewhere', () => {
  test('replaces only what differs, is not reported as an edit and is no step to undo', () => {
    const { view, buffer, hand, type, changeElsewhere } = open('甲乙丙丁');
    type(4, '戊');
    view.dispatch({ selection: { anchor: 3 } });
    changeElsewhere('甲子丙丁戊');
    expect(view.state.doc.toString()).toBe('甲子丙丁戊');
    expect(view.state.selection.main.head).toBe(3);
    expect(hand).toHaveBeenCalledTimes(1);
    undo(view);
    expect(buffer.content).toBe('甲子丙丁');
    undo(view);
    expect(buffer.content).toBe('甲子丙丁');
  });

  test('stands behind the caret while somebody writes there, else before it', () => {
    const { view, type, changeElsewhere } = open('甲');
    view.dispatch({ selection: { anchor: 1 } });
    type(0, '子');
    changeElsewhere('子甲乙');
    expect(view.state.selection.main.head).toBe(2);
    view.contentDOM.dispatchEvent(new Event('blur'));
    changeElsewhere('子甲丙乙');
    expect(view.state.selection.main.head).toBe(3);
  });

  test('leaves the caret in its line when lines around it have changed', () => {
    const { view, changeElsewhere } = open('甲来了。\n雪落了一夜。\n甲走了。');
    view.dispatch({ selection: { anchor: 11 } });
    changeElsewhere('丙来了。\n雪落了一夜。\n丙走了。\n天亮了。');
    const { head } = view.state.selection.main;
    expect([view.state.doc.toString(), head]).toEqual(['丙来了。\n雪落了一夜。\n丙走了。\n天亮了。', 11]);
  });

  test('takes the steps with it whose place it has changed, and leaves the others', () => {
    const { view, buffer, type, changeElsewhere } = open('第一段。\n第二段。\n第三段。');
    type(14, '甲');
    view.dispatch({ changes: { from: 5, to: 8 }, userEvent: 'delete' });
    type(0, '乙');
    type(8, '丙');
    undo(view);
    changeElsewhere('乙第一段。\n全都另写。\n第三段。甲');
    redo(view);
    expect(buffer.content).toBe('乙第一段。\n全都另写。\n丙第三段。甲');
    for (let step = 0; step < 4; step++) undo(view);
    expect(buffer.content).toBe('第一段。\n全都另写。\n第三段。甲');
  });

  test('waits for a running composition, and what is written until then joins it', () => {
    const { view, buffer, type, changeElsewhere } = open('甲乙');
    const composing = vi.spyOn(view, 'compositionStarted', 'get').mockReturnValue(true);
    type(2, 'ni');
    changeElsewhere('子甲乙ni');
    changeElsewhere('子丑甲乙ni');
    expect(view.state.doc.toString()).toBe('甲乙ni');
    view.dispatch({ changes: { from: 2, to: 4, insert: '你' }, userEvent: 'input.type.compose' });
    expect(buffer.content).toBe('子丑甲乙你');

    vi.useFakeTimers();
    composing.mockReturnValue(false);
    view.contentDOM.dispatchEvent(new Event('compositionend'));
    vi.runAllTimers();
    vi.useRealTimers();
    expect(view.state.doc.toString()).toBe('子丑甲乙你');
  });
});

test('an earlier version that was brought back is undone as a whole, and then what was written before it', () => {
  const { view, buffer, type, restore } = open('雪落了一夜。');
  type(6, '天亮了。');
  const written = buffer.content;
  restore('很久以前的另一稿。');
  expect(view.state.doc.toString()).toBe('很久以前的另一稿。');
  type(9, '又写。');
  const texts = Array.from({ length: 3 }, () => {
    undo(view);
    return buffer.content;
  });
  expect(texts).toEqual(['很久以前的另一稿。', written, '雪落了一夜。']);
});
