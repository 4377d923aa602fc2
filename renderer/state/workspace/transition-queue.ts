/**
 * Workspaces are opened, switched and closed one after the other. When the writer has already asked for another one, a
 * running step notices it with `isStale` and gives up.
 */
let newest = 0;
let tail: Promise<unknown> = Promise.resolve();

/** `step` gets a function that tells whether a newer step is waiting. */
export function enqueueRendererTransition<T>(step: (isStale: () => boolean) => Promise<T>): Promise<T> {
  const mine = ++newest;
  const result = tail.then(() => step(() => mine !== newest));
  tail = result.catch(() => {});
  return result;
}

/** Settles when the window shows what was asked for last. */
export async function untilTransitionsEnd(): Promise<void> {
  const last = tail;
  await last;
  if (last !== tail) await untilTransitionsEnd();
}
