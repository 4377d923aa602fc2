export { BookConfigValidationError } from '#shared/book-validation';

/**
 * A request that the back end refuses: for a path, a window's rights, the state of the workspace
 * or the data of a book. The code names the reason, the message is what the writer reads.
 */
export class SandboxError extends Error {
  override readonly name = 'SandboxError';

  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

/** What a request is refused with that needs a service which isn't there; `what` failed to start. */
export const serviceUnavailable = (what?: string) =>
  new SandboxError('SERVICE_UNAVAILABLE', what ? `${what}初始化失败，请检查数据目录权限后重启应用` : '此功能暂不可用');

/** A request to fill a gap of a chapter that cannot be carried out, or was ended. */
export class ExpansionContractError extends Error {
  override readonly name = 'ExpansionContractError';

  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}
