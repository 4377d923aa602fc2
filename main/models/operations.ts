/*
 * Connects the requests of the settings page to the managers of connections and of provider
 * profiles. Requests that save, delete or set lost keys aside go through one wrapper that reports
 * the change, while lists, tests and the fetching of models go straight to their manager.
 */
import type { IpcRegistry } from '../ipc';
import type { ApiConnectionManager } from './connections';
import type { ProviderManager } from './providers';

interface ModelServices {
  connections: ApiConnectionManager;
  providers: ProviderManager;
  /** Awaited after every change, before the page gets its answer. */
  configChanged(): Promise<unknown>;
}

/** Handles the requests about the writer's model connections, of which profiles of providers are an older form. */
export function registerModelIpcHandlers(
  ipc: IpcRegistry,
  { connections, providers, configChanged }: ModelServices,
): void {
  // The change is already running when it is passed in. If it rejects, the page gets that error
  // and configChanged is not called, so listeners hear of completed changes only.
  const thenNotify = async <T>(change: Promise<T>): Promise<T> => {
    const answer = await change;
    await configChanged();
    return answer;
  };
  ipc.register({
    'settings:getProviders': () => providers.listProfiles(),
    'settings:saveProvider': (payload) => thenNotify(providers.saveProfile(payload)),
    'settings:testProvider': (payload) => providers.testConnection(payload),

    'settings:listApiConnections': () => connections.listConnections(),
    'settings:saveApiConnection': (payload) => thenNotify(connections.saveConnection(payload)),
    'settings:deleteApiConnection': (id) => thenNotify(connections.deleteConnection(String(id ?? ''))),
    'settings:areKeysLost': () => connections.areKeysLost(),
    'settings:setLostKeysAside': () => thenNotify(connections.setLostKeysAside()),
    'settings:fetchApiModels': (payload) => connections.fetchModels(payload),
    'settings:testApiConnection': (payload) => connections.testConnection(payload),
  });
}
