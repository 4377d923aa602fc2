/** What a step answers, or undefined when it fails, for whatever reason. */
export function attempt<T>(step: () => T): T | undefined {
  try {
    return step();
  } catch {
    return undefined;
  }
}
