import { expect, test } from 'vitest';
import { inRounds } from './rounds';

test('calls during a run share one more run, and wait for it', async () => {
  const releases: (() => void)[] = [];
  const next = inRounds(() => new Promise<void>((resolve) => releases.push(resolve)));
  const ended: string[] = [];
  const calls = ['a', 'b', 'c', 'd'].map((name) => next().then(() => ended.push(name)));
  expect(releases).toHaveLength(1);
  releases[0]!();
  await expect.poll(() => releases.length).toBe(2);
  expect(ended).toEqual([]);
  releases[1]!();
  await Promise.all(calls);
  expect(releases).toHaveLength(2);

  const failing = inRounds(() => Promise.reject(new Error('no')));
  await expect(failing()).rejects.toThrow('no');
  await expect(failing()).rejects.toThrow('no');
});
