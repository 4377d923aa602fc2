/**
 * Runs a step again and again, never twice at once. Calls during a run share one more run after it. Whoever calls
 * waits until the last of these has ended.
 */
export function inRounds(step: () => Promise<void>): () => Promise<void> {
  let running: Promise<void> | null = null;
  let isAskedAgain = false;
  const run = async () => {
    try {
      do {
        isAskedAgain = false;
        await step();
      } while (isAskedAgain);
    } finally {
      running = null;
    }
  };
  return () => {
    isAskedAgain = running !== null;
    running ??= run();
    return running;
  };
}
