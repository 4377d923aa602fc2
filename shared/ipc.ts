/**
 * The answer of every request a page makes. A failure carries a message for the
 * writer and, where the program can tell failures apart, a code in UPPER_SNAKE_CASE.
 */
export type IpcResult<T> = { ok: true; data: T } | { ok: false; error: string; code?: string };

export const succeeded = <T>(data: T): IpcResult<T> => ({ ok: true, data });
