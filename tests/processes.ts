import { readdirSync, readFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';

/** A process that has ended keeps its id until the system has collected it, which may take seconds. */
export const isAlive = (pid: number): boolean => /^State:\s+[^\sZ]/m.test(look(pid, 'status'));

/**
 * The program that keeps its data in `home` and everything that it started, also what has left it since. Some of the
 * browser's processes tell nothing of their environment, but have the folder among their arguments.
 */
export const processesOf = (home: string): number[] =>
  readdirSync('/proc')
    .map(Number)
    .filter((pid) => pid > 0 && (look(pid, 'environ') + look(pid, 'cmdline')).includes(home));

/** Gives the processes five seconds to end, and returns the names of those that still run then. */
export async function survivors(pids: readonly number[]): Promise<string[]> {
  for (let tries = 0; tries < 250 && pids.some(isAlive); tries++) await wait(20);
  return pids.filter(isAlive).map((pid) => look(pid, 'comm').trim());
}

/** Nothing when there is no such process. */
function look(pid: number, what: 'status' | 'environ' | 'cmdline' | 'comm'): string {
  try {
    return readFileSync(`/proc/${pid}/${what}`, 'utf8');
  } catch {
    return '';
  }
}
