import { flashStatus } from '../../state/overlay-store';
import { toWorkspaceRelPath } from '../../state/workspace-path';
import { useWorkspaceStore } from '../../state/workspace-store';

/** A text that is typed in without a pause is dirty again after each save. */
const PASSES = 4;

interface FlushOptions {
  activeBookId: string | null;
  activeRelPath: string | null;
  includeActiveDoc: boolean;
  /** Paths from the book's root. */
  usedMentions: readonly string[];
  manuscriptWriteEnabled: boolean;
}

/**
 * Saves the open documents that an answer may read or write, so that the assistant works on what the writer sees. False
 * when one of them cannot be saved, or when the writer has gone to another book meanwhile; the status bar says which.
 */
export async function flushPendingDocsBeforeAssistantSend(options: FlushOptions): Promise<boolean> {
  const store = useWorkspaceStore.getState;
  const { snapshot, activeBookId } = store();
  const refuse = (reason: string) => {
    flashStatus(reason);
    return false;
  };
  const isElsewhere = () =>
    store().snapshot?.workspaceRoot !== snapshot?.workspaceRoot || store().activeBookId !== activeBookId;
  const leave = () => refuse('作品或工作区已切换，已取消发送');

  for (let pass = 0; pass < PASSES; pass++) {
    if (isElsewhere()) return leave();
    const pending = pendingDocuments(options);
    if (pending.length === 0) return true;
    for (const relPath of pending) {
      const buffer = store().openFiles[relPath];
      if (!buffer || !(buffer.dirty || buffer.saving)) continue;
      const isSaved = await store().saveFile(relPath);
      if (isElsewhere()) return leave();
      if (!isSaved) {
        const reason = store().openFiles[relPath]?.failure?.message;
        return refuse(`自动保存「${buffer.name || relPath}」失败，已中止发送${reason ? `：${reason}` : ''}`);
      }
    }
  }
  const [unsaved] = pendingDocuments(options);
  if (!unsaved) return true;
  return refuse(`「${store().openFiles[unsaved]?.name || unsaved}」仍在持续编辑未落盘，请先保存后再发送`);
}

function pendingDocuments({ usedMentions, manuscriptWriteEnabled, ...options }: FlushOptions): string[] {
  const { snapshot, openFiles, ...workspace } = useWorkspaceStore.getState();
  const bookId = options.activeBookId ?? workspace.activeBookId;
  const inWorkspace = (path: string) => toWorkspaceRelPath(bookId ? { id: bookId } : null, snapshot?.mode, path);
  const paths = usedMentions.map(inWorkspace);
  if (options.includeActiveDoc || manuscriptWriteEnabled) {
    const shown = [options.activeRelPath, workspace.activeRelPath];
    paths.unshift(...shown.filter((path) => path !== null));
  }
  if (manuscriptWriteEnabled) {
    paths.push(...Object.keys(openFiles).filter((path) => inWorkspace(path) === path));
  }
  return [...new Set(paths)].filter((path) => openFiles[path]?.dirty || openFiles[path]?.saving);
}
