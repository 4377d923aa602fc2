import './doc-tabs.css';
import type { IDockviewPanelHeaderProps } from 'dockview-react';
import { type MouseEvent, useEffect } from 'react';
import { ArrowSquareOut } from '#icon/ArrowSquareOut';
import { Chalkboard } from '#icon/Chalkboard';
import { FileText } from '#icon/FileText';
import { Graph } from '#icon/Graph';
import { X } from '#icon/X';
import { documentTitle } from '#shared/document-file';
import { answered } from '../state/bridge';
import { ENTITY_GRAPH_PANEL_ID, panelPath } from '../state/tab-bridge';
import { useWorkspaceStore } from '../state/workspace-store';

/** What a tab of the dock shows. */
export function WorkspaceTabHeader({ api, params, tabLocation }: IDockviewPanelHeaderProps) {
  const path = panelPath({ id: api.id, params });
  const isGraph = path === ENTITY_GRAPH_PANEL_ID;
  const isCanvas = /\.canvas$/i.test(path);
  const dirty = useWorkspaceStore((state) => !isGraph && state.openFiles[path]?.dirty);
  const title = isGraph ? '人物与设定关系图谱' : documentTitle(path);
  const Icon = isGraph ? Graph : isCanvas ? Chalkboard : FileText;

  // The list of tabs that don't fit shows this component a second time.
  const ownsPanel = tabLocation === 'header' && !isGraph;
  useEffect(() => {
    if (!ownsPanel) return;
    const { registerTabCloseHandler } = useWorkspaceStore.getState();
    registerTabCloseHandler(path, () => api.close());
    return () => registerTabCloseHandler(path, null);
  }, [ownsPanel, path, api]);

  const close = () => (isGraph ? api.close() : useWorkspaceStore.getState().requestCloseTab(path));

  return (
    <div className="doc-tab" title={title}>
      <Icon className="icon" />
      <span className="cut">{title}</span>
      {dirty && <i className="dot is-unsaved" title="未保存" />}
      {!isGraph && !isCanvas && (
        <button
          type="button"
          className="tab-close"
          title="弹出为独立副窗口"
          aria-label={`弹出 ${title} 为独立副窗口`}
          {...ownPress(() => void popOut(path, title))}
        >
          <ArrowSquareOut className="icon" weight="bold" />
        </button>
      )}
      <button
        type="button"
        className="tab-close"
        title="关闭标签页"
        aria-label={`关闭标签页 ${title}`}
        {...ownPress(close)}
      >
        <X className="icon" weight="bold" />
      </button>
    </div>
  );
}

/** Keeps a press from the tab, which it would activate or drag. */
const ownPress = (act: () => void) => ({
  onPointerDown: (event: MouseEvent) => event.stopPropagation(),
  onClick: (event: MouseEvent) => {
    event.stopPropagation();
    act();
  },
});

async function popOut(relPath: string, title: string): Promise<void> {
  const api = globalThis.novelApi;
  if (!api) return;
  const { openFiles, saveFile, flashStatus } = useWorkspaceStore.getState();
  if (openFiles[relPath]?.dirty) await saveFile(relPath);
  const opened = await answered(api.window.openPopout({ relPath, title }));
  if (!opened.ok) flashStatus(`弹出副窗口失败：${opened.error}`);
}
