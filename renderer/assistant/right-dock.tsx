import './right-dock.css';
import type { FC } from 'react';
import { CaretDoubleRight } from '#icon/CaretDoubleRight';
import { CaretRight } from '#icon/CaretRight';
import { FlagPennant } from '#icon/FlagPennant';
import { ForeshadowSidebarPanel } from '../board/foreshadow-panel';
import { type RightRailTab, useWorkspaceStore } from '../state/workspace-store';
import { useSidebarResize } from '../workbench/sidebar-resize';

interface RightDockShellProps {
  overlay: boolean;
  collapsed: boolean;
  effectiveWidth: number;
}

/** A panel with its head, by its tab in the rail; a tab without one shows no dock. */
const PANELS: Partial<Record<RightRailTab, FC>> = { foreshadow: ForeshadowPane };

/** The column beside the text, for one panel at a time. Collapsed, the panel goes on running. */
export function RightDockShell({ overlay, collapsed, effectiveWidth: width }: RightDockShellProps) {
  const Panel = useWorkspaceStore((state) => PANELS[state.rightRailTab]);
  const { setRightSidebarWidth } = useWorkspaceStore.getState();
  const { isResizing, handlePointerDown, handleKeyDown } = useSidebarResize({
    side: 'right',
    width,
    setWidth: setRightSidebarWidth,
    onAutoCollapse: close,
  });
  if (!Panel) return null;
  return (
    <aside
      className={`dock ${overlay ? 'is-floating' : ''} ${isResizing ? 'is-resizing' : ''}`}
      aria-label="右侧多功能工作区"
      inert={collapsed}
      style={{ width: collapsed ? 0 : width }}
    >
      <div className="dock-body" style={{ width }}>
        <Panel />
      </div>
      {/* biome-ignore lint/a11y/useSemanticElements: a rule that can be moved. */}
      <div
        role="separator"
        className="sash"
        tabIndex={0}
        title="左右拖拽调节右侧栏宽度"
        aria-orientation="vertical"
        aria-valuenow={width}
        onPointerDown={handlePointerDown}
        onKeyDown={handleKeyDown}
      />
      <button type="button" className="sash-button" title="收起右侧辅助栏" aria-label="收起右侧辅助栏" onClick={close}>
        <CaretRight className="icon" weight="bold" />
      </button>
    </aside>
  );
}

const close = () => useWorkspaceStore.getState().setRightSidebarOpen(false);

function ForeshadowPane() {
  return (
    <>
      <header className="dock-head">
        <FlagPennant className="icon" />
        <h2>伏笔台账</h2>
        <button type="button" className="tool" title="收起右侧栏" aria-label="收起右侧栏" onClick={close}>
          <CaretDoubleRight className="icon" />
        </button>
      </header>
      <ForeshadowSidebarPanel />
    </>
  );
}
