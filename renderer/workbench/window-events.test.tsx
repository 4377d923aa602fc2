// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { allSettled } from '../../tests/held-bridge';
import { FakeBackEnd } from '../../tests/workspace-back-end';
import { setDockApi } from '../state/dock-tabs';
import { useOverlayStore } from '../state/overlay-store';
import { useWorkspaceStore } from '../state/workspace-store';
import { useWorkbenchSessionPersistence } from './session-persistence';
import { useWorkbenchIpcSubscriptions } from './window-events';

let backEnd: FakeBackEnd;
let root: Root;
const store = useWorkspaceStore.getState;
const type = (text: string) => store().updateFileContent('一.md', text);
const mayClose = (reason: 'close' | 'quit', requestId: string = reason) =>
  act(() => backEnd.push('window:requestCloseCheck', { requestId, reason }));
const answers = () =>
  backEnd.asked.filter(({ channel }) => channel === 'window:confirmClose').map(({ sent }) => sent as object);

function Window() {
  useWorkbenchIpcSubscriptions();
  useWorkbenchSessionPersistence();
  return null;
}

beforeEach(async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  backEnd = new FakeBackEnd({ '/a': { '一.md': '初稿' } });
  backEnd.back['window:ackCloseCheck'] = () => ({ ok: true });
  backEnd.back['window:confirmClose'] = () => ({ ok: true });
  root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Window />));
  setDockApi({ panels: [] } as never);
  await store().openWorkspace('/a');
  await store().openFile('一.md');
  backEnd.asked.length = 0;
});
afterEach(() => {
  act(() => root.unmount());
  useWorkspaceStore.setState({ openFiles: {} });
  useOverlayStore.setState({ unsavedModal: null, quittingLocked: false });
});

test('a quit with nothing unsaved is acknowledged first, then locks the window, saves the session and is approved', async () => {
  const release = backEnd.hold('session:save');
  await mayClose('quit');
  expect(backEnd.asked.map(({ channel }) => channel)).toEqual(['window:ackCloseCheck', 'session:save']);
  expect(useOverlayStore.getState().quittingLocked).toBe(true);
  release();
  await allSettled();
  expect(answers()).toEqual([{ requestId: 'quit', allow: true }]);
  await backEnd.push('window:quitCancelled', undefined);
  expect(useOverlayStore.getState().quittingLocked).toBe(false);
});

test('who closes the window right after naming a chapter that was still being saved finds it open next time', async () => {
  store().setActiveRelPath('一.md');
  type('写完');
  const release = backEnd.hold('file:write');
  void store().saveFile('一.md');
  void store().renameEntry('一.md', '二.md');
  await mayClose('close');
  release();
  await allSettled();
  expect(answers()).toEqual([{ requestId: 'close', allow: true }]);
  expect(backEnd.sessions['/a']).toMatchObject({ activeRelPath: '二.md' });
});

test('a window closes without a question when its text is only waiting for the new name of its chapter to be saved', async () => {
  type('写完');
  const release = backEnd.hold('file:rename');
  void store().renameEntry('一.md', '二.md');
  void store().saveFile('一.md');
  await mayClose('close');
  release();
  await allSettled();
  expect(answers()).toEqual([{ requestId: 'close', allow: true }]);
  expect(backEnd.workspaces['/a']).toEqual({ '二.md': '写完' });
});

test('a quit that was called off while the writer was deciding does not lock the window', async () => {
  type('改过');
  await mayClose('quit');
  backEnd.back['window:confirmClose'] = () => ({ ok: false });
  await store().resolveUnsavedModal('discard');
  expect(useOverlayStore.getState().quittingLocked).toBe(false);
});

test('what is typed while the session is being saved is asked about', async () => {
  const release = backEnd.hold('session:save');
  await mayClose('quit');
  type('最后一句');
  release();
  await allSettled();
  expect(answers()).toEqual([]);
  expect(useOverlayStore.getState()).toMatchObject({
    quittingLocked: false,
    unsavedModal: { title: '退出前保存未保存修改' },
  });
});

test('unsaved text is asked about, and further questions are refused until the writer has decided', async () => {
  type('改过');
  await mayClose('close', '1');
  expect(useOverlayStore.getState().unsavedModal).toMatchObject({
    message: '「一.md」尚有未保存的修改。',
    saveLabel: '保存全部并关闭',
  });
  await mayClose('quit', '2');
  expect(answers()).toEqual([{ requestId: '2', allow: false }]);
  await store().resolveUnsavedModal('save');
  expect(backEnd.workspaces['/a']).toEqual({ '一.md': '改过' });
  expect(answers().at(-1)).toEqual({ requestId: '1', allow: true });
});

test('a text that is just being saved is nothing to ask about', async () => {
  const release = backEnd.hold('file:write');
  type('改过');
  void store().saveFile('一.md');
  await mayClose('close');
  expect(useOverlayStore.getState().unsavedModal).toBeNull();
  release();
  await allSettled();
  expect(answers()).toEqual([{ requestId: 'close', allow: true }]);
});

test('the session is saved after a pause in moving about, not in typing', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  type('改过');
  vi.advanceTimersByTime(700);
  expect(backEnd.count('session:save')).toBe(0);
  store().setViewState('一.md', { anchor: 0, head: 0, scrollTop: 10 });
  vi.advanceTimersByTime(699);
  store().setViewState('一.md', { anchor: 0, head: 0, scrollTop: 20 });
  vi.advanceTimersByTime(699);
  expect(backEnd.count('session:save')).toBe(0);
  vi.advanceTimersByTime(1);
  vi.useRealTimers();
  await allSettled();
  expect(backEnd.count('session:save')).toBe(1);
});
