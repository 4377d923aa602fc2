import type { TextOnDemand } from './types';

/**
 * Opening, switching and closing workspaces happens one at a time. A step that was overtaken by a
 * newer one gives up at its next question. While a step is under way, edits of the documents that
 * it may take off the screen are held here, so that none is lost however the step ends.
 */
let newest = 0;
let tail: Promise<unknown> = Promise.resolve();
let committing = false;
const heldEdits = new Map<string, TextOnDemand>();

/** `step` is told how to ask whether a newer transition has been asked for. */
export function enqueueRendererTransition<T>(step: (isStale: () => boolean) => Promise<T>): Promise<T> {
  const mine = ++newest;
  const result = tail.then(() => step(() => mine !== newest));
  tail = result.catch(() => {});
  return result;
}

export const isCommittingWorkspaceTransition = () => committing;

export function setCommitting(on: boolean): void {
  committing = on;
}

/** True when the edit has to wait for the end of the transition. */
export function holdEdit(relPath: string, text: TextOnDemand): boolean {
  if (committing) heldEdits.set(relPath, text);
  return committing;
}

/** The latest text of each document edited meanwhile; held no longer. */
export function takeHeldEdits(): [relPath: string, content: string][] {
  const edits = [...heldEdits].map(([relPath, text]): [string, string] => [relPath, String(text)]);
  heldEdits.clear();
  return edits;
}
