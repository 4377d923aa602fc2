import { SandboxError } from '../errors';
import type { IpcRegistry } from '../ipc';
import { fromWorkspace, resolveAuthorizedFileAccess, resolveAuthorizedScopedBook, type SenderScopes } from './access';
import type { BookTimeMachineService } from './time-machine';

/** Answers the bridge's chapter versions, to each window those of the books it may see. */
export function registerTimeMachineIpcHandlers(
  ipc: IpcRegistry,
  deps: { windows: SenderScopes; getTimeMachineService(): BookTimeMachineService | null },
): void {
  const service = () => {
    const timeMachine = deps.getTimeMachineService();
    if (timeMachine) return timeMachine;
    throw new SandboxError('SERVICE_UNAVAILABLE', '历史快照数据库初始化失败，请检查数据目录权限后重启应用');
  };
  const bookOf = (payload: { bookId?: string; bookRoot?: string }, pageId: number) =>
    resolveAuthorizedScopedBook(deps.windows, pageId, payload).bookRoot;

  ipc.register({
    'timeMachine:record': (payload, { pageId }) =>
      service().recordSnapshot({ ...payload, bookRoot: bookOf(payload, pageId) }),
    'timeMachine:list': (payload, { pageId }) =>
      service().listSnapshots(bookOf(payload, pageId), payload.relPath, payload.limit),
    'timeMachine:get': (payload, { pageId }) => service().getSnapshot(bookOf(payload, pageId), payload.snapshotId),
    'timeMachine:restore': (payload, { pageId }) => {
      const timeMachine = service();
      const book = resolveAuthorizedScopedBook(deps.windows, pageId, payload);
      const binding = deps.windows.getPopoutBinding(pageId);
      const chapter = binding && timeMachine.getSnapshot(book.bookRoot, payload.snapshotId);
      // To restore a chapter is to write it, which a pop-out may do with its own document only.
      if (chapter) {
        const relPath = fromWorkspace(book, chapter.relPath);
        const requireActiveRoot = () => book.workspaceRoot;
        resolveAuthorizedFileAccess({ relPath, mode: 'write', isMainWindow: false, binding, requireActiveRoot });
      }
      return timeMachine.restoreSnapshot(book.bookRoot, payload.snapshotId, payload);
    },
  });
}
