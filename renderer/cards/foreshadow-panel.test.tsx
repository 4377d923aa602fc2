// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ForeshadowItem } from '#shared/records/foreshadow';
import type { WorkspaceSnapshot } from '#shared/records/workspace';
import { HeldBridge } from '../../tests/held-bridge';
import { useForeshadowStore } from '../state/foreshadow-store';
import { useWorkspaceStore } from '../state/workspace-store';
import { ForeshadowSidebarPanel } from './foreshadow-panel';

/** Shows the panel with one open hint, and returns what the back end is asked. */
async function openPanel(activeRelPath: string | null, anchorText = '红线'): Promise<HeldBridge> {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const bridge = new HeldBridge();
  const books = ['甲', '乙'].map((id) => ({ id, title: id, bookRoot: `/书库/${id}` }));
  const snapshot = { mode: 'vault', books, tree: [] } as unknown as WorkspaceSnapshot;
  useWorkspaceStore.setState({ snapshot, activeBookId: '甲', activeRelPath });
  const item = { id: 'a', relPath: '正文/第一章.md', anchorText, status: 'open' } as ForeshadowItem;
  useForeshadowStore.setState({ bookId: '甲', bookRoot: '/书库/甲', items: [item] });

  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<ForeshadowSidebarPanel />));
  onTestFinished(() => act(async () => root.unmount()));
  return bridge;
}

test.each([
  ['甲/正文/第二章.md', '正文/第二章.md'],
  ['甲/主线.canvas', undefined],
  ['乙/正文/第一章.md', undefined],
  [null, undefined],
])('a hint resolved while %j is open is recorded as resolved in %j', async (activeRelPath, resolvedRelPath) => {
  const bridge = await openPanel(activeRelPath);
  await act(async () => document.querySelector<HTMLElement>('[title=标为已回收]')!.click());
  expect(bridge.waiting('foreshadow:toggleStatus')).toMatchObject([{ id: 'a', status: 'resolved' }]);
  expect(bridge.waiting('foreshadow:toggleStatus')[0]!.resolvedRelPath).toBe(resolvedRelPath);
});

test.each(['红线', '“红线”'])('%s stands between one pair of quotation marks', async (anchorText) => {
  await openPanel(null, anchorText);
  expect(document.querySelector('q')!.textContent).toBe('“红线”');
});
