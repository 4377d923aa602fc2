/** What went wrong between the application and an agent. The message is for the writer. */
export class AcpClientError extends Error {
  override readonly name = 'AcpClientError';

  constructor(
    readonly code:
      | 'ACP_CLOSED'
      | 'ACP_NOT_RUNNING'
      | 'ACP_TIMEOUT'
      | 'ACP_RPC_ERROR'
      | 'ACP_FRAME_LIMIT'
      | 'ACP_PROCESS_EXIT'
      | 'ACP_INVALID_SESSION'
      | 'CANCELLED',
    message: string,
    /** The number with which the agent refused a request. */
    readonly rpcCode?: number,
  ) {
    super(message);
  }
}

const MISSING_LOGIN =
  /-32000|authentication required|not logged in|unauthenticated|not authenticated|login required|please login|unauthorized|auth failed|authentication failed|QODER_PERSONAL_ACCESS_TOKEN|未登录/i;

/** Whether the writer has to log in to the tool first. Agents say so in many ways, also in their error output. */
export function isAcpAuthError(error: unknown, stderrTail: string): boolean {
  // Gemini refuses personal accounts for good, with the number of a missing login.
  if (isCancelled(error) || /no longer supported/i.test(messageOf(error))) return false;
  return hasRpcCode(error, -32000) || MISSING_LOGIN.test(`${messageOf(error)}\n${stderrTail}`);
}

export function isUnsupportedRpcMethodError(error: unknown): boolean {
  const pattern = /-32601|method not found|not implemented|unsupported.*method/is;
  return hasRpcCode(error, -32601) || pattern.test(messageOf(error));
}

export const isCancelled = (error: unknown) => error instanceof AcpClientError && error.code === 'CANCELLED';

const hasRpcCode = (error: unknown, code: number) => error instanceof AcpClientError && error.rpcCode === code;

export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
