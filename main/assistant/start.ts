import { attempt } from '../attempt';
import type { Area, Ground } from '../ground';
import { loadedLater } from '../loaded-later';
import type { SecretVault } from '../models';
import { assistantFollower } from './follower';
import type { AssistantServices } from './given';
import { registerAssistantIpcHandlers } from './operations';
import { resolveAuthorizedBookScope } from './scope';
import type { AssistantService } from './service';

type Given = Omit<AssistantServices, 'settings' | 'userData' | 'vault'> & { vault: SecretVault };

/** The writing assistant is loaded when the window first asks for it. */
export function startAssistant(
  { ipc, settings, windows, userData }: Ground,
  { vault, ...given }: Given,
  getActiveWorkspaceRoot: () => string | null,
): Area {
  let running: AssistantService | undefined;
  const assistant = loadedLater(async () => {
    const { AssistantService } = await import('./service');
    running = new AssistantService({
      services: { ...given, vault: unlocked(vault), settings, userData },
      windows,
      authorize: (scope) => resolveAuthorizedBookScope(getActiveWorkspaceRoot, scope),
    });
    return running;
  });
  registerAssistantIpcHandlers(ipc, assistant);
  const follower = assistantFollower({
    // These three concern only what runs, so they are no reason to load it.
    stop: async (scope) => running?.stop(scope),
    resetSessionPermissions: async () => running?.resetSessionPermissions(),
    notifyConfigChanged: async () => running?.notifyConfigChanged(),
    clearBookManuscriptPermission: (bookRoot) => assistant.clearBookManuscriptPermission(bookRoot),
    moveBookThreads: (from, to) => assistant.moveBookThreads(from, to),
    renameDocuments: (bookRoot, pairs) => assistant.renameDocuments(bookRoot, pairs),
  });
  return { followers: [follower], stop: () => running?.dispose() };
}

/** The vault opened before each use, which may wait for the writer to unlock the system's keyring. */
const unlocked = (vault: SecretVault): AssistantServices['vault'] => ({
  async get(name) {
    await vault.unlock();
    return vault.get(name);
  },
  async set(name, value) {
    await vault.unlock({ toChange: true });
    vault.set(name, value);
  },
  isOpen: () => attempt(() => vault.listKeys()) !== undefined,
});
