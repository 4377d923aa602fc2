const MIN_PAUSE_MS = 30;
/** Each event carries all that came so far, so the pauses between them grow with it. */
const CHARS_PER_MS = 200;

/** Joins pieces that come quickly, so that a page is not told of each. Call `flush` or `drop` at the end. */
export function joinPieces(send: (delta: string) => void) {
  let waiting = '';
  let lastSent = Number.NEGATIVE_INFINITY;
  let timer: NodeJS.Timeout | undefined;
  const drop = () => {
    clearTimeout(timer);
    timer = undefined;
    waiting = '';
  };
  const flush = () => {
    const delta = waiting;
    drop();
    if (!delta) return;
    lastSent = performance.now();
    send(delta);
  };
  return {
    add(piece: string, lengthSoFar: number) {
      waiting += piece;
      const rest = lastSent + MIN_PAUSE_MS + lengthSoFar / CHARS_PER_MS - performance.now();
      if (rest <= 0) flush();
      else timer ??= setTimeout(flush, rest);
    },
    flush,
    drop,
  };
}
