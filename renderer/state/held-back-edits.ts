const saves = new Set<() => Promise<unknown>>();

/**
 * For whoever waits for a pause in typing before it saves: `save` is called, and waited for, before the
 * window leaves its workspace or closes. Answers how to take it back.
 */
export function onLeaving(save: () => Promise<unknown>): () => void {
  saves.add(save);
  return () => saves.delete(save);
}

export const saveHeldBackEdits = (): Promise<unknown> => Promise.allSettled([...saves].map((save) => save()));
