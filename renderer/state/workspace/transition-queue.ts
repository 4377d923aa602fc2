/**
 * Opening, switching and closing workspaces happens one at a time. A step that was overtaken by a
 * newer one gives up at its next question.
 */
let newest = 0;
let tail: Promise<unknown> = Promise.resolve();

/** `step` is told how to ask whether a newer transition has been asked for. */
export function enqueueRendererTransition<T>(step: (isStale: () => boolean) => Promise<T>): Promise<T> {
  const mine = ++newest;
  const result = tail.then(() => step(() => mine !== newest));
  tail = result.catch(() => {});
  return result;
}
