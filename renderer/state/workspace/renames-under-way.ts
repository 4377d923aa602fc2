const underWay = new Set<Promise<unknown>>();

/**
 * Until a rename is answered nobody here knows by which name the disk has a document: what is read or
 * saved meanwhile waits.
 */
export function whileRenaming<T>(rename: () => Promise<T>): Promise<T> {
  const done = rename().finally(() => underWay.delete(done));
  underWay.add(done);
  return done;
}

/** Settles when all renames have been answered and followed; undefined while there is none. */
export const untilRenamed = (): Promise<unknown> | undefined =>
  underWay.size > 0 ? Promise.allSettled(underWay).then(untilRenamed) : undefined;
