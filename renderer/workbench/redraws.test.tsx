// @vitest-environment happy-dom
import { Profiler } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { allSettled } from '../../tests/held-bridge';
import { FakeBackEnd } from '../../tests/workspace-back-end';
import { openWorkspaceTab } from '../state/dock-tabs';
import { useWorkspaceStore } from '../state/workspace-store';
import { WorkbenchShell } from './workbench-shell';

const shown = (text: string) => vi.waitFor(() => expect(document.body.textContent).toContain(text), 20_000);

test('typing on redraws nothing until there is a pause', async () => {
  HTMLElement.prototype.showPopover ??= () => {};
  globalThis.requestIdleCallback ??= (run) => Number(setTimeout(run));
  globalThis.cancelIdleCallback ??= clearTimeout;
  new FakeBackEnd({ '/书': { '正文/1.md': '一', '正文/2.md': '二' } });
  const { openWorkspace, updateFileContent } = useWorkspaceStore.getState();
  const drawn = vi.fn();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(
    <Profiler id="window" onRender={drawn}>
      <WorkbenchShell />
    </Profiler>,
  );
  await openWorkspace('/书');
  await shown('选择左侧章节');
  await openWorkspaceTab('正文/1.md');
  // What is loaded when it is first needed must not be drawn while redraws are counted.
  await Promise.all(['本章净字数: 1', '历史快照', '创作日志'].map(shown));

  updateFileContent('正文/1.md', '一二');
  await shown('本章净字数: 2');
  drawn.mockClear();
  updateFileContent('正文/1.md', '一二三');
  await allSettled();
  expect(drawn).not.toHaveBeenCalled();
  await shown('本章净字数: 3');
  expect(drawn).toHaveBeenCalled();
  root.unmount();
});
