import type { Session } from './pipe';

const BEAT_MS = 2000;
/** In beats without an answer. */
const HANGS_AFTER = 3;

/**
 * Asks a page for a sign of life as long as its session lasts. `onHang` hears how long (ms) it has
 * given none: first when it counts as hanging, then with every further beat.
 */
export function watchHeartbeat(session: Session, onHang: (silence: number) => void): void {
  let missed = 0;
  let isWaiting = false;
  const beat = setInterval(() => {
    if (isWaiting) {
      missed += 1;
      if (missed >= HANGS_AFTER) onHang(missed * BEAT_MS);
      return;
    }
    missed = 0;
    isWaiting = true;
    const answered = () => {
      isWaiting = false;
    };
    session.send('Runtime.evaluate', { expression: '0' }).then(answered, answered);
  }, BEAT_MS);
  beat.unref();
  void session.ended.then(() => clearInterval(beat));
}
