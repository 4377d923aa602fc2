import type { Remote } from './remote';

/**
 * An object that is only made, and its code only loaded, when it is first called. When that fails, the call fails, and
 * the next one tries again.
 */
export function loadedLater<Service extends object>(load: () => Promise<Service>): Remote<Service> {
  let loading: Promise<Service> | undefined;
  const service = () => {
    loading ??= load().catch((error) => {
      loading = undefined;
      throw error;
    });
    return loading;
  };
  return new Proxy({} as Remote<Service>, {
    get: (_, name) =>
      // `await` looks for a function "then" on every object.
      name === 'then'
        ? undefined
        : async (...args: unknown[]) => {
            const loaded = (await service()) as Record<string | symbol, (...args: unknown[]) => unknown>;
            return loaded[name]!(...args);
          },
  });
}
