/*
 * Checks when `fetchPatiently` sends a request again and how long it pauses before that. Both the
 * timer and `fetchStream` are mocked, so no test really waits or reaches a network. The pauses are
 * read from the arguments that the mocked timer was called with.
 */
import { setTimeout } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { fetchPatiently } from './busy';
import type { EngineModel } from './model';
import { fetchStream } from './sound-stream';

vi.mock('node:timers/promises', () => ({ setTimeout: vi.fn(async () => {}) }));
vi.mock('./sound-stream', () => ({ fetchStream: vi.fn() }));

// The limit itself still counts as allowed: 5 + 15 + 40 makes exactly 60, while a third pause of
// 25 would make 75. An empty header counts as none.
test.each([
  { asked: undefined, pauses: [5, 15, 40] },
  { asked: '', pauses: [5, 15, 40] },
  { asked: '25', pauses: [25, 25] },
  { asked: '60', pauses: [60] },
  { asked: '61', pauses: [] },
])('a service that asks for "$asked" seconds is waited for a minute at most in all', async ({ asked, pauses }) => {
  const busy = () =>
    new Response('busy', { status: 429, headers: asked === undefined ? {} : { 'retry-after': asked } });
  // Makes a new response for each try, because a body can be read only once.
  vi.mocked(fetchStream).mockImplementation(async () => busy());
  vi.mocked(setTimeout).mockClear();
  const answer = await fetchPatiently({ hasAnswered: true } as EngineModel, 'http://127.0.0.1:1');
  expect([answer.status, await answer.text()]).toEqual([429, 'busy']);
  expect(vi.mocked(setTimeout).mock.calls.map(([ms]) => ms! / 1000)).toEqual(pauses);
});

test('a task that is under way waits for a line that was lost, a new question does not', async () => {
  const lost = new TypeError('fetch failed', { cause: new Error('getaddrinfo ENOTFOUND') });
  vi.mocked(fetchStream).mockRejectedValueOnce(lost).mockResolvedValueOnce(new Response('here'));
  const answer = await fetchPatiently({ hasAnswered: true } as EngineModel, 'http://127.0.0.1:1');
  expect(await answer.text()).toBe('here');

  // After so long the service was at work, and may charge for each further question.
  for (const end of ['socket hang up', 'read ECONNRESET']) {
    vi.mocked(fetchStream).mockRejectedValueOnce(new TypeError('fetch failed', { cause: new Error(end) }));
    // The first value is read before sending, the second after the failure: 60 seconds, well over
    // `WORK_MS`.
    vi.spyOn(performance, 'now').mockReturnValueOnce(0).mockReturnValueOnce(60_000);
    await expect(fetchPatiently({ hasAnswered: true } as EngineModel, 'http://127.0.0.1:1')).rejects.toThrow('aborted');
  }

  vi.mocked(fetchStream).mockRejectedValueOnce(lost);
  await expect(fetchPatiently({ hasAnswered: false } as EngineModel, 'http://127.0.0.1:1')).rejects.toBe(lost);
});
