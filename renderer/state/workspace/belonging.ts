/**
 * Answers of the back end may come late. Before you wait for one, call `sameWorkspace` or `sameBuffer`. After every
 * `await`, the function they return tells whether the answer still belongs to what the window shows.
 */
import { dropWaitingTabs } from '../dock-tabs';
import type { GetState } from './types';

let workspaceEpoch = 0;
const onNewEpoch: (() => void)[] = [];

export const getWorkspaceEpoch = () => workspaceEpoch;

/** Begins a new epoch, because all open documents are closed at once. Answers that arrive later are ignored. */
export function bumpWorkspaceEpoch(): void {
  workspaceEpoch += 1;
  dropWaitingTabs();
  for (const forget of onNewEpoch) forget();
}

/** Returns a map for facts about single documents that are not in the store. Each new epoch empties it. */
export function untilNewEpoch<V>(): Map<string, V> {
  const map = new Map<string, V>();
  onNewEpoch.push(() => map.clear());
  return map;
}

/** Returns a function that tells whether the workspace of this moment is still open. */
export function sameWorkspace(get: GetState): () => boolean {
  const epoch = workspaceEpoch;
  const root = get().snapshot?.workspaceRoot;
  return () => epoch === workspaceEpoch && root === get().snapshot?.workspaceRoot;
}

/** Returns a function that tells whether the document is still open at its path and was not loaded again since. */
export function sameBuffer(get: GetState, relPath: string): () => boolean {
  const here = sameWorkspace(get);
  const identity = get().openFiles[relPath]?.identity;
  return () => here() && identity !== undefined && identity === get().openFiles[relPath]?.identity;
}
