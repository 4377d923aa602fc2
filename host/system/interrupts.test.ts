import { EventEmitter } from 'node:events';
import { afterEach, expect, test, vi } from 'vitest';
import { followInterrupts } from './interrupts';

afterEach(() => vi.useRealTimers());

test.each([
  ['one keystroke arrives twice under npm', [0, 5], ['ask']],
  ['a second one does not wait', [0, 5, 1000, 1005], ['ask', 'insist']],
  ['a later one asks again', [0, 60_000], ['ask', 'ask']],
])('%s', (_, times, expected) => {
  vi.useFakeTimers();
  const terminal = new EventEmitter();
  const heard: string[] = [];
  followInterrupts(
    () => heard.push('ask'),
    () => heard.push('insist'),
    terminal,
  );
  const start = performance.now();
  for (const time of times) {
    vi.advanceTimersByTime(start + time - performance.now());
    terminal.emit('SIGINT');
  }
  expect(heard).toEqual(expected);
});
