import { flashStatus } from '../state/overlay-store';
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
