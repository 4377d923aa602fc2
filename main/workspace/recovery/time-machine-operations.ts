import type { IpcRegistry } from '../../ipc';
import {
  fromWorkspace,
  resolveAuthorizedFileAccess,
  resolveAuthorizedScopedBook,
  type SenderScopes,
} from '../paths/access';
import type { BookTimeMachineService } from './time-machine';

/** Answers the bridge's chapter versions, to each window those of the books it may see. */
export function registerTimeMachineIpcHandlers(
  ipc: IpcRegistry,
  { windows, timeMachine }: { windows: SenderScopes; timeMachine: BookTimeMachineService },
): void {
  const bookOf = (payload: { bookId?: string; bookRoot?: string }, pageId: number) =>
    resolveAuthorizedScopedBook(windows, pageId, payload).bookRoot;

  ipc.register({
    'timeMachine:record': (payload, { pageId }) =>
      timeMachine.recordSnapshot({ ...payload, bookRoot: bookOf(payload, pageId) }),
    'timeMachine:list': (payload, { pageId }) =>
      timeMachine.listSnapshots(bookOf(payload, pageId), payload.relPath, payload.limit),
    'timeMachine:get': (payload, { pageId }) => timeMachine.getSnapshot(bookOf(payload, pageId), payload.snapshotId),
    'timeMachine:restore': (payload, { pageId }) => {
      const book = resolveAuthorizedScopedBook(windows, pageId, payload);
      const binding = windows.getPopoutBinding(pageId);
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
