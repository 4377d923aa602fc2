/** The time is looked at this often (ms). */
const BEAT_MS = 1000;

/** A running wait. */
export interface Patience {
  /** Begins from the start again. */
  refresh(): void;
  end(): void;
}

/**
 * Calls `isOver` after so many milliseconds. The time in which the computer slept does not count, in which nobody could
 * answer: on Windows and macOS timers go on meanwhile, and would end before what has already arrived is heard.
 */
export function waitAwake(ms: number, isOver: () => void): Patience {
  let timer: NodeJS.Timeout;
  const wait = (left: number) => {
    const beat = Math.min(left, BEAT_MS);
    const due = performance.now() + beat;
    timer = setTimeout(() => {
      const hasSlept = performance.now() - due > BEAT_MS;
      const rest = hasSlept ? left : left - beat;
      if (rest > 0) wait(rest);
      else isOver();
    }, beat).unref();
  };
  const end = () => clearTimeout(timer);
  wait(ms);
  return {
    end,
    refresh() {
      end();
      wait(ms);
    },
  };
}

/**
 * A signal that aborts after so many milliseconds. `AbortSignal.timeout` does not serve together with `AbortSignal.any`:
 * Node 20 may collect it as garbage before its time has come, and then nothing ever aborts.
 */
export function timeLimit(ms: number, message = 'The operation was aborted due to timeout'): AbortSignal {
  const controller = new AbortController();
  // The timer keeps the controller alive, but not the program.
  waitAwake(ms, () => controller.abort(new DOMException(message, 'TimeoutError')));
  return controller.signal;
}
