import { join } from 'node:path';
import type { Ground } from '../ground';
import { ApiConnectionManager } from './connections';
import { registerModelIpcHandlers } from './operations';
import { ProviderManager } from './providers';
import { SecretVault } from './vault';

/** Starts what knows the writer's model endpoints and their keys. Other areas keep their own secrets in the vault. */
export function startModels({ host, ipc, settings, userData, configChanged }: Omit<Ground, 'windows'>) {
  const vault = new SecretVault({ vaultPath: join(userData, 'secrets.vault'), secretStore: host.secrets });
  const connections = new ApiConnectionManager(vault, settings);
  const providers = new ProviderManager(vault, settings, connections);
  registerModelIpcHandlers(ipc, { connections, providers, configChanged });
  if (!settings.load().apiConnections) {
    connections.ensureMigrated().catch((error) => {
      console.error('[Quilvane] apiConnectionManager.ensureMigrated failed:', error);
    });
  }
  return { vault, connections, providers };
}
