import type { CliInstance } from '#shared/records/agents';
import type { HarnessId } from '#shared/records/settings';
import type { Ground } from '../ground';
import { type AppSettingsStore, withoutVariables } from '../settings';
import type { HarnessRegistry } from './harnesses';
import type { CliRegistry } from './registry';

/** Handles the requests about agent tools. After a change `configChanged` is awaited before the page gets its answer. */
export function registerAgentIpcHandlers(
  { ipc, settings, windows, configChanged }: Pick<Ground, 'ipc' | 'settings' | 'windows' | 'configChanged'>,
  { clis, harnesses }: { clis: CliRegistry; harnesses: HarnessRegistry },
): void {
  const overview = () => harnesses.getActiveConfig(settings.load().activeHarnessId);
  const changed = async (instances: CliInstance[]) => {
    await configChanged();
    return { clis: instances, settings: settings.load() };
  };
  ipc.register({
    'settings:getHarnesses': overview,
    'settings:refreshHarnesses': () => {
      harnesses.detectAll(true);
      return overview();
    },
    'settings:setActiveHarness': async (harnessId) => {
      chooseHarness(harnessId, settings);
      await configChanged();
      return overview();
    },
    'settings:listClis': (forceRefresh, { window }) => {
      const instances = clis.listInstances(Boolean(forceRefresh));
      return window === windows.mainWindow ? instances : instances.map(asElsewhere);
    },
    'settings:probeCli': (cliId) => clis.probeInstance(String(cliId ?? '')),
    'settings:saveCustomCli': (config) => changed(clis.saveCustomCli(config)),
    'settings:deleteCustomCli': (cliId) => changed(clis.deleteCustomCli(String(cliId ?? ''))),
  });
}

/** A tool as other windows than the main one may see it. */
const asElsewhere = (cli: CliInstance): CliInstance =>
  cli.customConfig ? { ...cli, customConfig: withoutVariables(cli.customConfig) } : cli;

/** Switches the assistant to the chosen engine and the model that was last used there. */
function chooseHarness(harnessId: HarnessId, store: AppSettingsStore): void {
  const { assistantTarget, activeProviderId } = store.load();
  if (harnessId === 'auto' || harnessId === 'builtin-engine') {
    const current = assistantTarget.kind === 'builtin-engine' ? assistantTarget.providerId : undefined;
    const providerId = current ?? activeProviderId;
    store.setChannelTarget('assistant', { kind: 'builtin-engine', providerId, modelId: '' });
  } else {
    store.setChannelTarget('assistant', { kind: 'external-cli', cliInstanceId: harnessId, modelId: '' });
  }
  // Setting the target has replaced "auto" by the engine that is used now, so the choice is stored again.
  store.update({ activeHarnessId: harnessId });
}
