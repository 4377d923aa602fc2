import { SandboxError } from '../errors';
import type { IpcRegistry } from '../ipc';
import { resolveAuthorizedScopedBook, type SenderScopes } from './access';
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
    'timeMachine:restore': (payload, { pageId }) =>
      service().restoreSnapshot(bookOf(payload, pageId), payload.snapshotId, payload),
  });
}
