import { expect, test } from 'vitest';
import { torture } from '../torture/torture';

test('a crash breaks no file and takes five seconds of text at most', { timeout: 120_000 }, async () => {
  const { faults, typed } = await torture(11_798, { kills: 3 });
  expect(faults).toEqual([]);
  expect(typed).toBeGreaterThan(0);
});
