import type { Session } from './pipe';

const BEAT_MS = 2000;
/** Silence is counted in beats, so that a computer that slept does not make a page look dead. */
const HANGS_AFTER = 3;
const LASTS_AFTER = 10;

interface Heartbeat {
  /** The page lives. */
  beat(): void;
  /** It has given no sign of life for 6 s. */
  hangs(): void;
  /** Is called with every 20 s of silence. */
  hangsOn(): void;
}

/** Asks a page for a sign of life as long as its session lasts. */
export function watchHeartbeat(session: Session, { beat, hangs, hangsOn }: Heartbeat): void {
  let missed = 0;
  let isWaiting = false;
  const timer = setInterval(() => {
    if (isWaiting) {
      missed += 1;
      if (missed === HANGS_AFTER) hangs();
      if (missed % LASTS_AFTER === 0) hangsOn();
      return;
    }
    missed = 0;
    isWaiting = true;
    const answered = () => {
      isWaiting = false;
    };
    session
      .send('Runtime.evaluate', { expression: '0' })
      .then(beat, () => {})
      .finally(answered);
  }, BEAT_MS);
  timer.unref();
  void session.ended.then(() => clearInterval(timer));
}
