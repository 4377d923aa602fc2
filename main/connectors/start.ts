import { followUp } from '../follow-up';
import type { Area, Ground } from '../ground';
import { connectorFollower, createKbSenderAuth } from '../knowledge';
import { loadedLater } from '../loaded-later';
import type { SecretVault } from '../models';
import type { Remote } from '../remote';
import { registerKbConnectorIpcHandlers } from './operations';
import type { ConnectorService } from './service';

/** Starts the connectors to knowledge outside the program. `onChanged` is called when the assistant should look again. */
export function startConnectors(
  { host, ipc, settings, windows, userData }: Ground,
  { vault, onChanged }: { vault: SecretVault; onChanged(): unknown },
): Area & { connectors: Remote<ConnectorService> } {
  const connectors = loadedLater(async () => {
    const { openConnectors } = await import('./service');
    return openConnectors(userData, vault, () => followUp('connector notice', onChanged));
  });
  registerKbConnectorIpcHandlers(ipc, { host, connectors, auth: createKbSenderAuth(windows, settings) });
  return { connectors, followers: [connectorFollower(connectors)] };
}
