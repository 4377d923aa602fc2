import { askWriter } from '../state/overlay-store';
import { useWorkspaceStore } from '../state/workspace-store';

/** Asks for a title and makes a new book in the open vault. */
export function askForBook(title = '新建作品', placeholder = '输入作品名称'): void {
  const { createBook } = useWorkspaceStore.getState();
  askWriter({ kind: 'input', title, placeholder, confirmLabel: '创建作品', onSubmit: createBook });
}
