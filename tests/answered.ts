import type { IpcResult } from '#shared/ipc';

/** What the back end answered to a page, unless it refused. */
export function answered<T>(answer: IpcResult<T>): T {
  if (!answer.ok) throw new Error(`${answer.code}: ${answer.error}`);
  return answer.data;
}
