import { followUp } from '../follow-up';
import type { Area, Ground } from '../ground';
import { connectorFollower, createKbSenderAuth } from '../knowledge';
import { loadedLater } from '../loaded-later';
import type { Remote } from '../remote';
import { registerKbConnectorIpcHandlers } from './operations';
import type { ConnectorService, ConnectorServices } from './service';

type Given = Omit<ConnectorServices, 'settings' | 'userData'>;

/**
 * Starts the connectors to knowledge outside of the program. `onChanged` is called when the assistant should look
 * again, and `loadTools` returns the assistant's tools, with which a model tries out a new connector.
 */
export function startConnectors(
  { host, ipc, settings, windows, userData }: Ground,
  { onChanged, ...given }: Given,
): Area & { connectors: Remote<ConnectorService> } {
  const connectors = loadedLater(async () => {
    const { ConnectorService } = await import('./service');
    const notify = () => followUp('connector notice', onChanged);
    return new ConnectorService({ ...given, settings, userData, onChanged: notify });
  });
  registerKbConnectorIpcHandlers(ipc, { host, connectors, auth: createKbSenderAuth(windows, settings) });
  return { connectors, followers: [connectorFollower(connectors)] };
}
