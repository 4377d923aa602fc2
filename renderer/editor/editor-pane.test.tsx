// @vitest-environment happy-dom
import { undo } from '@codemirror/commands';
import { EditorView } from '@codemirror/view';
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FakeBackEnd } from '../../tests/workspace-back-end';
import { FILE_DND_MIME } from '../books/tree/file-drag';
import { setDockApi } from '../state/dock-tabs';
import { useSettingsStore } from '../state/settings-store';
import { useWorkspaceStore } from '../state/workspace-store';
import { NovelEditorPane, type NovelEditorPaneProps } from './editor-pane';

const CHAPTER = '正文/1.md';
const store = useWorkspaceStore.getState;
let backEnd: FakeBackEnd;
let root: Root;

const show = (...panes: NovelEditorPaneProps[]) =>
  act(async () => root.render(panes.map((props) => <NovelEditorPane key={`${props.isSecondary}`} {...props} />)));
const views = () =>
  [...document.querySelectorAll<HTMLElement>('.cm-editor')].map((dom) => EditorView.findFromDOM(dom)!);
const texts = () => views().map((view) => view.state.doc.toString());
const type = (view: EditorView, insert: string) =>
  act(async () => view.dispatch({ changes: { from: view.state.doc.length, insert }, userEvent: 'input.type' }));

beforeEach(async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  setDockApi({ panels: [] } as never);
  backEnd = new FakeBackEnd({ '/书': { [CHAPTER]: '一', '正文/2.md': '二' } });
  await store().openWorkspace('/书');
  await store().openFile(CHAPTER);
  root = createRoot(document.body.appendChild(document.createElement('div')));
});
afterEach(async () => {
  await act(async () => root.unmount());
  // With unsaved text the next test would not get its own workspace.
  await store().closeBookTab('/书');
  useSettingsStore.setState({ settings: null });
});

test('two panes of one document show one text, and each undoes only its own', async () => {
  await show({ relPath: CHAPTER }, { relPath: CHAPTER, isSecondary: true });
  const [tab, side] = views();
  await type(tab!, '甲');
  await type(side!, '乙');
  expect(texts()).toEqual(['一甲乙', '一甲乙']);
  await act(async () => undo(side!));
  expect(texts()).toEqual(['一甲', '一甲']);
  await act(async () => undo(side!));
  expect(store().openFiles[CHAPTER]).toMatchObject({ content: '一甲', dirty: true });
});

test('whoever turns to the assistant at once asks about the place of the caret', async () => {
  await show({ relPath: CHAPTER });
  const [tab] = views();
  await act(async () => tab!.dispatch({ selection: { anchor: 1 } }));
  tab!.contentDOM.dispatchEvent(new FocusEvent('blur'));
  expect(store().viewStates[CHAPTER]).toMatchObject({ head: 1 });
});

/** Chooses from the menu of a right click. */
async function choose(label: string): Promise<void> {
  await act(async () => {
    views()[0]!.contentDOM.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }));
    // The menu opens after the event.
    await new Promise((resolve) => setTimeout(resolve));
  });
  const items = [...document.querySelectorAll<HTMLElement>('.menu-item')];
  await act(async () => items.find(({ textContent }) => textContent!.startsWith(label))!.click());
}

test('the menu pastes the text of a word processor as the keys do', async () => {
  backEnd.back['clipboard:readText'] = () => '甲\v乙';
  await show({ relPath: CHAPTER });
  await choose('粘贴');
  expect(texts()).toEqual(['甲\n乙一']);
});

test('a passage that is moved by the menu keeps its colour', async () => {
  const writeText = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
  const red = '<span data-qv-color="red">红</span>';
  await show({ relPath: CHAPTER });
  await type(views()[0]!, red);
  await act(async () => views()[0]!.dispatch({ selection: { anchor: 1, head: 1 + red.length } }));
  await choose('剪切');
  expect([texts(), writeText.mock.lastCall]).toEqual([['一'], ['红']]);
  backEnd.back['clipboard:readText'] = () => '红';
  await choose('粘贴');
  expect(texts()).toEqual([`一${red}`]);
});

test('what is copied and counted is what readers see: no prompts, and a line between two scenes', async () => {
  const writeText = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
  await show({ relPath: CHAPTER });
  await type(views()[0]!, '（笑）((写雨))\n\n- - -\n\n二(AI：写雪)\n***\n');
  await act(async () => document.querySelector<HTMLElement>('[aria-label=一键复制本章纯净正文]')!.click());
  expect(writeText).toHaveBeenCalledWith('一（笑）\n\n***\n\n二');
  // They are counted after a pause.
  await act(() => new Promise((resolve) => setTimeout(resolve, 300)));
  expect(document.querySelector('.count')!.textContent).toBe('5 字');
});

const kept = () => backEnd.asked.filter(({ channel }) => channel === 'timeMachine:record');

test('the history keeps what was saved, also when the writer goes on while it is being saved', async () => {
  await show({ relPath: CHAPTER });
  const [tab] = views();
  await type(tab!, '甲');
  const release = backEnd.hold('file:write');
  const save = new KeyboardEvent('keydown', { key: 's', ctrlKey: true, bubbles: true, cancelable: true });
  await act(async () => tab!.contentDOM.dispatchEvent(save));
  await type(tab!, '乙');
  await act(async () => release());
  await vi.waitFor(() => expect(kept()).toMatchObject([{ sent: { content: '一甲', trigger: 'save' } }]));
});

test('the history keeps what a writer who saves by hand had when they turned to another chapter', async () => {
  useSettingsStore.setState(({ settings }) => ({ settings: { ...settings!, autoSaveEnabled: false } }));
  await show({ relPath: CHAPTER });
  await type(views()[0]!, '甲');
  await act(async () => store().setActiveRelPath('正文/2.md'));
  expect(kept()).toMatchObject([{ sent: { content: '一甲', trigger: 'blur' } }]);
});

test('a side pane saves when it is left', async () => {
  await show({ relPath: CHAPTER, isSecondary: true });
  await type(views()[0]!, '甲');
  await show();
  expect(backEnd.workspaces['/书']![CHAPTER]).toBe('一甲');
});

test('what was typed in a side pane is kept from a crash, also for a writer who saves by hand', async () => {
  useSettingsStore.setState(({ settings }) => ({ settings: { ...settings!, autoSaveEnabled: false } }));
  await show({ relPath: CHAPTER, isSecondary: true });
  await type(views()[0]!, '甲');
  await show();
  expect(backEnd.drafts).toMatchObject([{ relPath: CHAPTER, content: '一甲' }]);
});

test('a document that is dropped here on its way to the board leaves no file name in the text', async () => {
  await show({ relPath: CHAPTER });
  const types = [FILE_DND_MIME, 'text/plain'];
  const dataTransfer = { types, files: [], getData: () => '2.md' } as unknown as DataTransfer;
  const drop = Object.assign(new Event('drop', { bubbles: true, cancelable: true }), { dataTransfer });
  await act(async () => views()[0]!.contentDOM.dispatchEvent(drop));
  expect(texts()).toEqual(['一']);
});

test('with everything marked, a paste while a button has the keys replaces nothing', async () => {
  await show({ relPath: CHAPTER });
  const [tab] = views();
  tab!.dispatch({ selection: { anchor: 0, head: 1 } });
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', '雪');
  tab!.contentDOM.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }));
  expect(texts()).toEqual(['一']);
});
