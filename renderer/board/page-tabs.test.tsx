// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createEmptyPage } from '#shared/board/document';
import { HeldBridge } from '../../tests/held-bridge';
import { useBoardStore } from '../state/board-store';
import { useOverlayStore } from '../state/overlay-store';
import { BoardPageTabs } from './page-tabs';

let bridge: HeldBridge;
let root: Root;
/**
 * Queried anew at each call, since the row changes with every deletion.
 */
const tabs = () => [...document.querySelectorAll('[role=tab]')];
const send = (target: Element, event: Event) => act(async () => void target.dispatchEvent(event));
/**
 * The operations of the patches that the bridge has not answered yet, one list for each patch.
 */
const sent = () => bridge.waiting('board:patch').map(({ ops }) => ops);

beforeEach(async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  bridge = new HeldBridge();
  // The pages are empty, so they are deleted without a question.
  const pages = ['page-1', 'page-2', 'page-3'].map((id) => createEmptyPage(id, id));
  const board = { version: 3 as const, updatedAt: '', activePageId: 'page-1', pages };
  useBoardStore.setState({ bookId: 'a', bookRoot: '/a', board });
  root = createRoot(document.body);
  await act(async () => root.render(<BoardPageTabs />));
});
afterEach(() => act(async () => root.unmount()));

test('Delete removes the focused page, but never the last one', async () => {
  // Three presses for three pages: the first two delete `page-3` and `page-2`. The third meets the
  // only tab left, which has no `onRemove`, and sends nothing. That the second press finds
  // `page-2` at the end also shows that the row follows a deletion before the bridge answers.
  for (let times = 0; times < 3; times++) {
    await send(tabs().at(-1)!, new KeyboardEvent('keydown', { key: 'Delete', bubbles: true }));
  }
  expect(sent()).toEqual([[{ op: 'deletePage', id: 'page-3' }], [{ op: 'deletePage', id: 'page-2' }]]);
});

test('a page that is removed leaves the one in view, which another window may have turned meanwhile', async () => {
  const { board } = useBoardStore.getState();
  // A single frame makes a page count as filled, so Delete opens the dialog instead of removing
  // the page at once.
  const frame = { id: 'f', title: '', position: { x: 0, y: 0 }, size: { width: 9, height: 9 }, color: 'gray' as const };
  const pages = board!.pages.map((page) => ({ ...page, frames: [frame] }));
  await act(async () => useBoardStore.setState({ board: { ...board!, pages } }));
  await send(tabs()[1]!, new KeyboardEvent('keydown', { key: 'Delete', bubbles: true }));
  // The view turns to `page-3` between the question and the answer. The one patch expected below
  // deletes `page-2` and sets no active page.
  await act(async () => useBoardStore.setState({ board: { ...board!, pages, activePageId: 'page-3' } }));
  const { promptDialog } = useOverlayStore.getState();
  if (promptDialog?.kind === 'confirm') await act(async () => promptDialog.onConfirm());
  expect(sent()).toEqual([[{ op: 'deletePage', id: 'page-2' }]]);
});
