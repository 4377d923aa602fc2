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

/** A configuration file of a book that does not hold what it must; the message names the field. */
export class BookConfigValidationError extends Error {
  override readonly name = 'BookConfigValidationError';

  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}
