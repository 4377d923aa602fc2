/**
 * A signal that aborts after so many milliseconds. `AbortSignal.timeout` does not serve together with `AbortSignal.any`:
 * Node 20 may collect it as garbage before its time has come, and then nothing ever aborts.
 */
export function timeLimit(ms: number, message = 'The operation was aborted due to timeout'): AbortSignal {
  const controller = new AbortController();
  const end = () => controller.abort(new DOMException(message, 'TimeoutError'));
  // The timer keeps the controller alive, but not the program.
  setTimeout(end, ms).unref();
  return controller.signal;
}
