import { askWriter } from '../state/overlay-store';
import { bookChapters, useWorkspaceStore } from '../state/workspace-store';

/** Asks for a title and makes a new book in the open vault. The writer goes on in its first chapter. */
export function askForBook(title = '新建作品', placeholder = '输入作品名称'): void {
  askWriter({ kind: 'input', title, placeholder, confirmLabel: '创建作品', onSubmit: makeBook });
}

async function makeBook(title: string): Promise<void> {
  const { createBook, jumpToDocumentLocation } = useWorkspaceStore.getState();
  const book = await createBook(title);
  const { snapshot } = useWorkspaceStore.getState();
  const [chapter] = book && snapshot ? bookChapters(snapshot, book.id) : [];
  if (chapter) void jumpToDocumentLocation(chapter.relPath, {});
}
