import type { NovelApi } from '#shared/bridge';
import type { IpcResult } from '#shared/ipc';

declare global {
  /** Put there by the host before the page's own code runs; a plain browser has none. */
  var novelApi: NovelApi | undefined;
}

/** A request that breaks on the way reads like a refused one, so that no store action throws. */
export const answered = <T>(request: Promise<IpcResult<T>>): Promise<IpcResult<T>> =>
  request.catch((error) => ({ ok: false, error: error instanceof Error ? error.message : String(error) }));

/**
 * For requests of which only the newest counts: call it when asking, and what it gives
 * when the answer is there, to know whether nothing newer was asked meanwhile. Requests
 * about different things, like two books, don't outdate each other.
 */
export function newestOnly(): (about?: string) => () => boolean {
  const newest = new Map<string | undefined, number>();
  let asked = 0;
  return (about) => {
    const mine = ++asked;
    newest.set(about, mine);
    return () => newest.get(about) === mine;
  };
}

/**
 * For a record that comes whole with every answer and push: call it when asking, and what it gives
 * before taking the answer, to know that it is not older than what is shown already. A push is asked
 * and taken in one go: the back end tells of each change before it answers the request for it.
 */
export function onlyForward(): (about?: string) => () => boolean {
  const taken = new Map<string | undefined, number>();
  let asked = 0;
  return (about) => {
    const mine = ++asked;
    return () => {
      const isNewer = mine > (taken.get(about) ?? 0);
      if (isNewer) taken.set(about, mine);
      return isNewer;
    };
  };
}
