import { flashStatus } from '../state/overlay-store';
import { usePanelStore } from '../state/panel-store';
import { useWorkspaceStore } from '../state/workspace-store';

/**
 * For what is seen only beside a book: from the bookshelf, it leads back to the one that is open. What is open there
 * was asked for, and stays.
 */
export const inBook =
  (run: () => unknown, isOpen = false) =>
  () => {
    const { snapshot, viewMode, focusActiveDocument } = useWorkspaceStore.getState();
    if (!snapshot) return flashStatus('请先打开一部作品');
    if (viewMode === 'home') {
      useWorkspaceStore.setState({ viewMode: 'workbench' });
      focusActiveDocument();
      if (isOpen) return;
    }
    return run();
  };

/** Shows the book's documents, with the caret in the field above them. */
export function searchBook(): void {
  usePanelStore.getState().setLeftSidebarOpen(true);
  requestAnimationFrame(() => {
    const field = document.querySelector<HTMLInputElement>('.sidebar.is-left input');
    field?.focus();
    field?.select();
  });
}

/** Shows the reference shelf, with the caret where the words to look for are typed. */
export function searchShelf(): void {
  usePanelStore.getState().openRightRailTab('kb');
  requestAnimationFrame(() => document.querySelector<HTMLElement>('input[aria-label=搜索参考书架]')?.focus());
}
