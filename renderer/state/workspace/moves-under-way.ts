let last: Promise<unknown> | undefined;

/**
 * Until a rename or deletion is answered nobody here knows by which name the disk has a document, or whether
 * it has it at all. So they happen one after the other, and what is to be read or saved meanwhile waits.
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

/** Settles when all of them were answered and followed; undefined while there is none. */
export const untilMoved = (): Promise<unknown> | undefined => last?.then(untilMoved);
