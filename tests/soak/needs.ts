import { readdirSync } from 'node:fs';
import type { Page } from 'playwright-core';
import type { Program } from '../journeys/harness';
import { processesOf } from '../processes';

const MEGABYTE = 1 << 20;

/** What the program needs of the computer, and how much more of it counts as nothing (beside a fifth of all). */
const SLACK = {
  'back end: heap (MB)': 3,
  'back end: all memory (MB)': 30,
  'open files': 4,
  processes: 1,
  'page: heap (MB)': 3,
  // For each search, the browser keeps one to undo the typing in the field, of up to a thousand.
  'page: nodes': 500,
  'page: listeners': 100,
};
export type Needs = Record<keyof typeof SLACK, number>;

/** What is needed after everything that is not used any more was thrown away. */
export async function needsOf(program: Program, page: Page): Promise<Needs> {
  const told = () => [...program.output.matchAll(/^needs (\d+) (\d+)$/gm)];
  const before = told().length;
  program.process.kill('SIGUSR2');
  const [, heap, memory] = await program.until('word of its memory', () => told()[before]);

  const session = await page.context().newCDPSession(page);
  await session.send('HeapProfiler.collectGarbage');
  const { usedSize } = await session.send('Runtime.getHeapUsage');
  const { nodes, jsEventListeners } = await session.send('Memory.getDOMCounters');
  await session.detach();
  return {
    'back end: heap (MB)': Number(heap) / MEGABYTE,
    'back end: all memory (MB)': Number(memory) / MEGABYTE,
    'open files': readdirSync(`/proc/${program.process.pid}/fd`).length,
    processes: processesOf(program.home).length,
    'page: heap (MB)': usedSize / MEGABYTE,
    'page: nodes': nodes,
    'page: listeners': jsEventListeners,
  };
}

/** What has grown from the first third to the last, when the program had warmed up. */
export function growth(course: Needs[]): string[] {
  const warm = course.slice(Math.ceil(course.length / 6));
  const third = Math.ceil(warm.length / 3);
  return Object.entries(SLACK).flatMap(([name, slack]) => {
    const [first, last] = [warm.slice(0, third), warm.slice(-third)].map((needs) =>
      median(needs.map((each) => each[name as keyof Needs])),
    ) as [number, number];
    return last > first * 1.2 + slack ? [`${name} grew from ${first.toFixed()} to ${last.toFixed()}`] : [];
  });
}

const median = (values: number[]) => values.toSorted((a, b) => a - b)[values.length >> 1]!;
