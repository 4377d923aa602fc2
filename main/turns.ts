import { setImmediate } from 'node:timers/promises';

const TURN_MS = 10;

/**
 * Shares the back end's one thread: long work awaits the answered function between its steps, each
 * of which is short, and everybody else gets a turn as soon as this work has had its own.
 */
export function takeTurns(): () => Promise<void> | undefined {
  let until = performance.now() + TURN_MS;
  return () => {
    if (performance.now() < until) return;
    return setImmediate().then(() => {
      until = performance.now() + TURN_MS;
    });
  };
}
