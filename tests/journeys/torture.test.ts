import { expect, test } from 'vitest';
import { tortureAssistant } from '../torture/assistant';
import { torture } from '../torture/torture';

test('a crash breaks no file and takes five seconds of text at most', { timeout: 120_000 }, async () => {
  const { faults, typed } = await torture(11_798, { kills: 3 });
  expect(faults).toEqual([]);
  expect(typed).toBeGreaterThan(0);
});

test('what the assistant wrote before a crash can be undone, and all else that went on is whole', {
  timeout: 180_000,
}, async () => {
  const { faults, writes } = await tortureAssistant(5, { kills: 3 });
  expect(faults).toEqual([]);
  expect(writes).toBeGreaterThan(0);
});
