// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { createEmptyPage } from '#shared/board/document';
import { HeldBridge } from '../../tests/held-bridge';
import { useBoardStore } from '../state/board-store';
import { BoardPageTabs } from './page-tabs';

test('Delete removes the focused page, but never the last one', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const bridge = new HeldBridge();
  const pages = [createEmptyPage('page-1', '主线'), createEmptyPage('page-2', '支线')];
  const board = { version: 3 as const, updatedAt: '', activePageId: 'page-1', pages };
  useBoardStore.setState({ bookId: 'a', bookRoot: '/a', loadedBookRoot: '/a', board });
  const root = createRoot(document.body);
  await act(async () => root.render(<BoardPageTabs />));
  for (const _ of pages) {
    const tab = [...document.querySelectorAll('[role=tab]')].at(-1)!;
    await act(async () => void tab.dispatchEvent(new KeyboardEvent('keydown', { key: 'Delete', bubbles: true })));
  }
  expect(bridge.waiting('board:patch').map(({ ops }) => ops)).toEqual([[{ op: 'deletePage', id: 'page-2' }]]);
  await act(async () => root.unmount());
});
