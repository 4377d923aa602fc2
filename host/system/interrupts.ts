import type { EventEmitter } from 'node:events';

/** Closer together than this, they are one: npm passes on what the terminal has already sent to everybody. */
const ECHO_MS = 500;
const INSISTING_MS = 5000;

/** Interrupts from outside ask the program to end; one that soon follows another does not wait for the answer. */
export function followInterrupts(ask: () => void, insist: () => void, source: EventEmitter = process): void {
  let last = Number.NEGATIVE_INFINITY;
  const interrupted = () => {
    const now = performance.now();
    const pause = now - last;
    if (pause < ECHO_MS) return;
    last = now;
    if (pause < INSISTING_MS) insist();
    else ask();
  };
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) source.on(signal, interrupted);
}
