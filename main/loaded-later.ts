import { callByName, type Remote, remoteOf } from './remote';

/**
 * An object that is only made, and its code only loaded, when it is first called. When that fails, the call fails, and
 * the next one tries again.
 */
export function loadedLater<Service extends object>(load: () => Promise<Service>): Remote<Service> {
  let loading: Promise<Service> | undefined;
  return remoteOf(async (name, args) => {
    loading ??= load().catch((error) => {
      loading = undefined;
      throw error;
    });
    return callByName(await loading, name, args);
  });
}
