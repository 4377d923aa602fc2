import './workbench.css';
import { useLayoutEffect, useState } from 'react';
import { useLayoutBudget } from '../state/element-width';
import { useWorkspaceStore } from '../state/workspace-store';
import { ModalsHost } from './modals-host';
import { BookshelfHomeView, BottomBoardDrawer, DockWorkspace, RightDockShell, SidebarFilesTree } from './slots';
import { FloatingStickyCards } from './sticky-cards';

/** The page of the main window. */
export function WorkbenchShell() {
  const theme = useWorkspaceStore((state) => state.theme);
  const hasWorkspace = useWorkspaceStore((state) => state.snapshot !== null);
  const isHome = useWorkspaceStore((state) => state.viewMode === 'home') || !hasWorkspace;
  const focusMode = useWorkspaceStore((state) => state.focusMode);

  useLayoutEffect(() => {
    document.documentElement.dataset.theme = theme;
  }, [theme]);
  useLayoutEffect(() => void useWorkspaceStore.getState().init(), []);

  return (
    <div className={`window ${focusMode && !isHome ? 'is-focus-mode' : ''}`}>
      {isHome && <BookshelfHomeView />}
      {hasWorkspace && <MainArea isHome={isHome} focusMode={focusMode} />}
      <ModalsHost />
    </div>
  );
}

function MainArea({ isHome, focusMode }: { isHome: boolean; focusMode: boolean }) {
  const [element, setElement] = useState<HTMLElement | null>(null);
  const leftOpen = useWorkspaceStore((state) => state.leftSidebarOpen);
  const leftWidth = useWorkspaceStore((state) => state.leftSidebarWidth);
  const rightOpen = useWorkspaceStore((state) => state.rightSidebarOpen);
  const rightWidth = useWorkspaceStore((state) => state.rightSidebarWidth);
  const budget = useLayoutBudget(element, { leftOpen, leftWidth, rightOpen, rightWidth });

  return (
    <main className="workbench" ref={setElement} inert={isHome} aria-hidden={isHome}>
      {!focusMode && (
        <aside className="sidebar" aria-label="左侧作品目录与全书搜索">
          <SidebarFilesTree />
        </aside>
      )}
      <section className="centre">
        <DockWorkspace />
        {!focusMode && !isHome && <FloatingStickyCards />}
        {!focusMode && <BottomBoardDrawer />}
      </section>
      {!focusMode && (
        <RightDockShell
          overlay={budget.rightOverlay}
          collapsed={!rightOpen}
          effectiveWidth={budget.effectiveRightWidth}
        />
      )}
    </main>
  );
}
