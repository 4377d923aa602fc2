import { expect, test, vi } from 'vitest';
import { waitAwake } from './time-limit';

test('who slept together with the computer has the rest of the time after waking', () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  let now = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => now);
  let isOver = false;
  waitAwake(4500, () => {
    isOver = true;
  });
  const pass = (ms: number) => {
    for (const end = now + ms; now < end; vi.advanceTimersByTime(100)) now += 100;
    return isOver;
  };
  expect(pass(4300)).toBe(false);
  now += 8 * 3_600_000;
  expect(pass(400)).toBe(false);
  expect(pass(400)).toBe(true);
  vi.restoreAllMocks();
  vi.useRealTimers();
});
