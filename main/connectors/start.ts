import { followUp } from '../follow-up';
import type { Area, Ground } from '../ground';
import { loadedLater } from '../loaded-later';
import type { Remote } from '../remote';
import { createKbSenderAuth, followBooks, migrateGlobalScopes } from '../sources';
import { registerKbConnectorIpcHandlers } from './operations';
import type { ConnectorService, ConnectorServices } from './service';

type Given = Omit<ConnectorServices, 'settings' | 'userData' | 'onChanged'>;

/**
 * Starts the connectors to knowledge outside of the program. `loadTools` returns the assistant's tools for them,
 * with which a model tries out a new connector.
 */
export function startConnectors(
  { host, ipc, settings, windows, userData, configChanged }: Ground,
  given: Given,
): Area & { connectors: Remote<ConnectorService> } {
  const connectors = loadedLater(async () => {
    const { ConnectorService } = await import('./service');
    const onChanged = () => followUp('connector notice', configChanged);
    const service = new ConnectorService({ ...given, settings, userData, onChanged });
    await migrateGlobalScopes(settings, 'kbConnectorsScopeMigrated', service);
    return service;
  });
  registerKbConnectorIpcHandlers(ipc, { host, connectors, auth: createKbSenderAuth(windows, settings) });
  return { connectors, followers: [followBooks('connector sync', connectors, 'connectorIds')] };
}
