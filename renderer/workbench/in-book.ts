import { flashStatus } from '../state/overlay-store';
import { usePanelStore } from '../state/panel-store';
import { useWorkspaceStore } from '../state/workspace-store';

/**
 * For what is seen only beside a book: leads from the bookshelf back to the one that is open. Without one it tells the
 * writer, and returns false.
 */
export function returnToBook(): boolean {
  const { snapshot, viewMode, focusActiveDocument } = useWorkspaceStore.getState();
  if (!snapshot) flashStatus('请先打开一部作品');
  else if (viewMode === 'home') {
    useWorkspaceStore.setState({ viewMode: 'workbench' });
    focusActiveDocument();
  }
  return snapshot !== null;
}

/** The same for an action. */
export const inBook = (run: () => unknown) => () => returnToBook() && run();

/** Shows the reference shelf, with the caret where the words to look for are typed. */
export function searchShelf(): void {
  const { openRightRailTab, setRightSidebarOpen } = usePanelStore.getState();
  openRightRailTab('kb');
  // This ends focus mode, too.
  setRightSidebarOpen(true);
  requestAnimationFrame(() => document.querySelector<HTMLElement>('input[aria-label=搜索参考书架]')?.focus());
}
