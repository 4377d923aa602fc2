let last: Promise<unknown> | undefined;

/**
 * Runs a renaming or deletion after those that have already begun. Until the back end has answered, this window doesn't
 * know under which name a document is on the disk, or whether it still exists. So reading and saving wait with
 * `untilMoved`.
 */
export function whileMoving<T>(move: () => Promise<T>): Promise<T> {
  const moved = last ? last.then(move) : move();
  const mine = moved
    .catch(() => {})
    .then(() => {
      if (last === mine) last = undefined;
    });
  last = mine;
  return moved;
}

/**
 * Settles when all renamings and deletions are finished and the store knows the new names; undefined when there are
 * none.
 */
export const untilMoved = (): Promise<unknown> | undefined => last?.then(untilMoved);
