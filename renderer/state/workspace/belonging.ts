/**
 * Answers of the back end may come late. Whoever asks takes one of these questions along
 * and puts it after every wait: does the answer still belong to what the window shows?
 */
import type { GetState } from './slice';

let workspaceEpoch = 0;
const generations = new Map<string, number>();
const onNewEpoch: (() => void)[] = [];

export const getWorkspaceEpoch = () => workspaceEpoch;

/** Runs whenever the set of open documents is thrown away: every answer under way is then void. */
export function bumpWorkspaceEpoch(): void {
  workspaceEpoch += 1;
  generations.clear();
  for (const forget of onNewEpoch) forget();
}

/** For state kept per document beside the store, which an epoch's end empties. */
export function untilNewEpoch<V>(): Map<string, V> {
  const map = new Map<string, V>();
  onNewEpoch.push(() => map.clear());
  return map;
}

/** A document's generation changes when its buffer is loaded anew, closed, renamed or deleted. */
export const getBufferGen = (relPath: string) => generations.get(relPath) ?? 0;

export function bumpBufferGen(relPath: string): number {
  const next = getBufferGen(relPath) + 1;
  generations.set(relPath, next);
  return next;
}

export function sameWorkspace(get: GetState): () => boolean {
  const epoch = workspaceEpoch;
  const root = get().snapshot?.workspaceRoot;
  return () => epoch === workspaceEpoch && root === get().snapshot?.workspaceRoot;
}

export function sameBuffer(get: GetState, relPath: string): () => boolean {
  const here = sameWorkspace(get);
  const generation = getBufferGen(relPath);
  return () => here() && generation === getBufferGen(relPath) && relPath in get().openFiles;
}
