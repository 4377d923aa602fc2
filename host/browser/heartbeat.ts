import type { Session } from './pipe';

const BEAT_MS = 2000;
/** Silence is counted in beats, so that a computer that slept does not make a page look dead. */
const HANGS_AFTER = 3;
const LASTS_AFTER = 10;

/**
 * Asks a page for a sign of life as long as its session lasts. `onHang` is told when it has given
 * none for 6 s, and `onLastingHang` with every 20 s of silence.
 */
export function watchHeartbeat(session: Session, onHang: () => void, onLastingHang: () => void): void {
  let missed = 0;
  let isWaiting = false;
  const beat = setInterval(() => {
    if (isWaiting) {
      missed += 1;
      if (missed === HANGS_AFTER) onHang();
      if (missed % LASTS_AFTER === 0) onLastingHang();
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
