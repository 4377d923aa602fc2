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
