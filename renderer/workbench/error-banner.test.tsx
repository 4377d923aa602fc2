// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { useShallow } from 'zustand/react/shallow';
import { allSettled } from '../../tests/held-bridge';
import { FakeBackEnd } from '../../tests/workspace-back-end';
import { announceSave } from '../controls/announce';
import { showError, useOverlayStore } from '../state/overlay-store';
import { useWorkspaceStore, waitingRefusals } from '../state/workspace-store';
import { ErrorBanner } from './error-banner';

let files: Record<string, string>;
let root: Root;
const store = useWorkspaceStore.getState;
const Banner = () => <ErrorBanner refusals={useWorkspaceStore(useShallow(waitingRefusals))} />;
const shown = () => [...document.querySelectorAll('[role=alert]')].map(({ textContent }) => textContent);
const close = () => document.querySelector('button')!.click();

/** Types, while another program changes the file. */
async function collide(relPath: string): Promise<void> {
  store().updateFileContent(relPath, `${store().openFiles[relPath]!.content}，我的`);
  files[relPath] += '，别人的';
  await store().saveFile(relPath);
}
async function putBeside(text: string): Promise<void> {
  files['一.md'] = text;
  await store().syncExternalFileChange('一.md');
}

beforeEach(async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  files = { '一.md': '一', '二.md': '二' };
  const backEnd = new FakeBackEnd({ '/书': files });
  backEnd.root = '/书';
  useWorkspaceStore.setState({ ...useWorkspaceStore.getInitialState(), snapshot: backEnd.snapshot() });
  useOverlayStore.setState(useOverlayStore.getInitialState());
  for (const relPath of Object.keys(files)) await store().openFile(relPath);
  root = createRoot(document.body.appendChild(document.createElement('div')));
  act(() => root.render(<Banner />));
});
afterEach(() => act(() => root.unmount()));

test.each<[shows: string[], when: string, ...steps: (() => unknown)[]]>([
  [['「一」'], 'another one is saved', () => store().saveFile('二.md')],
  [['「一」'], 'another one is created', () => store().createFile('三.md', '')],
  [['「一」', '别的'], 'something else fails', () => showError('别的')],
  [['「一」'], 'something else has failed, and that is over', () => showError('别的'), () => showError(null)],
  [['「二」'], 'the one in front cannot be saved either', () => collide('二.md')],
  [['「一」'], 'the message about the one in front was closed', () => collide('二.md'), close],
  [['「一」'], 'the one in front was given up', () => collide('二.md'), () => store().updateFileContent('二.md', '二')],
  [[], 'the message was closed, and autosave tries again', close, () => store().saveFile('一.md')],
  [['「一」'], 'it was closed, and the writer saves by hand', close, () => announceSave(store().saveFile('一.md'))],
  [['「一」'], 'it was closed, and another change follows', close, () => putBeside('一，我的'), () => collide('一.md')],
  [[], 'another program has written the same text', () => putBeside('一，我的')],
  [[], 'the other change was taken back', () => putBeside('一')],
  [[], 'the writer takes the words back', () => store().updateFileContent('一.md', '一')],
  [[], 'the chapter is deleted', () => store().deleteEntry('一.md')],
])('of a chapter that cannot be saved the writer reads %j when %s', async (shows, _, ...steps) => {
  for (const step of [() => collide('一.md'), ...steps]) {
    await act(async () => void (await step()));
    await act(allSettled);
  }
  expect(shown()).toEqual(shows.map((text) => expect.stringContaining(text)));
});
