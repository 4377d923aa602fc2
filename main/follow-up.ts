/**
 * Runs what follows a change that stands: when it fails, now or later, the failure is logged and the
 * change does not look failed.
 */
export function followUp<T>(what: string, step: () => T): T | undefined {
  const log = (error: unknown) => {
    console.error(`[Quilvane] ${what} failed:`, error);
    return undefined;
  };
  try {
    const result = step();
    return result instanceof Promise ? (result.catch(log) as T) : result;
  } catch (error) {
    return log(error);
  }
}
