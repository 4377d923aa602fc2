import { setTimeout } from 'node:timers/promises';
import { usualStatus } from './errors';
import type { EngineModel } from './model';
import { fetchStream } from './sound-stream';

const BUSY = [429, 502, 503, 529];
/** How long (ms) to wait before each further try. Some services take only three requests a minute. */
const PAUSES = [5000, 15_000, 40_000];
/** In all (ms). */
const LONGEST_WAIT = 60_000;
/** A tunnel to a service that is just starting ends a connection sooner (ms) than a service that works on an answer. */
const WORK_MS = 5000;

/**
 * Sends a request again when the service is busy or cannot be reached, but only in a task that is under way: all that was
 * read for it would be lost. Whoever has just asked is told at once.
 */
export async function fetchPatiently(model: EngineModel, ...request: Parameters<typeof fetch>): Promise<Response> {
  let waited = 0;
  for (const usual of PAUSES) {
    const sentAt = performance.now();
    const answer = await fetchStream(...request).catch((error: Error) => {
      // Only a failed connection has a cause.
      if (!model.hasAnswered || !error.cause) throw error;
      // The service was at work, and may charge for it. As after a lost answer, the turn asks once more, not thrice.
      const isLate = performance.now() - sentAt > WORK_MS;
      if (isLate && /hang up|ECONNRESET/.test((error.cause as Error).message)) throw new Error('aborted');
      return new Response(null, { status: 503 });
    });
    if (answer.ok) model.hasAnswered = true;
    if (!model.hasAnswered || !BUSY.includes(answer.status)) return answer;
    const refusal = await answer.text();
    const pause = pauseFor(answer, refusal, usual);
    if (pause === undefined || waited + pause > LONGEST_WAIT) return new Response(refusal, answer);
    waited += pause;
    await setTimeout(pause, undefined, { signal: request[1]?.signal ?? undefined });
  }
  return fetchStream(...request);
}

/** The pause that a busy service asks for, or else the usual one; undefined when waiting does not help. */
function pauseFor({ status, headers }: Response, refusal: string, usual: number): number | undefined {
  if (usualStatus(status, refusal) !== status) return undefined;
  const asked = Number(headers.get('retry-after') || Number.NaN) * 1000;
  return Number.isNaN(asked) ? usual : asked;
}
