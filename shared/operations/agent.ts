import { anyWindow, mainWindow } from '../operation';
import type { CliInstance, CliProbeResult, HarnessOverview } from '../records/agents';
import type {
  ConnectionTestResult,
  ListedApiConnection,
  ModelListResult,
  ProbeConnectionPayload,
  ProviderProfile,
  SaveApiConnectionPayload,
  SaveProviderPayload,
  TestProviderPayload,
} from '../records/models';
import type {
  AppSettings,
  AppSettingsPatch,
  ChannelSlot,
  ChannelTarget,
  CustomCliConfig,
  HarnessId,
} from '../records/settings';

type ClisAndSettings = { clis: CliInstance[]; settings: AppSettings };

export const settings = {
  getApp: anyWindow<() => AppSettings>(),
  /** Changes of the update sources, of the provider or of the harness are the main window's alone. */
  updateApp: anyWindow<(patch: AppSettingsPatch) => AppSettings>(),
  getProviders: anyWindow<() => ProviderProfile[]>(),
  saveProvider: mainWindow<(payload: SaveProviderPayload) => ProviderProfile[]>(),
  testProvider: mainWindow<(payload: TestProviderPayload) => ConnectionTestResult>(),
  listApiConnections: anyWindow<() => ListedApiConnection[]>(),
  saveApiConnection: mainWindow<(payload: SaveApiConnectionPayload) => ListedApiConnection[]>(),
  deleteApiConnection: mainWindow<(id: string) => ListedApiConnection[]>(),
  fetchApiModels: mainWindow<(payload: ProbeConnectionPayload) => ModelListResult>(),
  testApiConnection: mainWindow<(payload: ProbeConnectionPayload) => ConnectionTestResult>(),
  getHarnesses: anyWindow<() => HarnessOverview>(),
  refreshHarnesses: anyWindow<() => HarnessOverview>(),
  setActiveHarness: mainWindow<(harnessId: HarnessId) => HarnessOverview>(),
  setChannelTarget: mainWindow<(payload: { slot: ChannelSlot; target: ChannelTarget }) => AppSettings>(),
  listClis: anyWindow<(forceRefresh?: boolean) => CliInstance[]>(),
  probeCli: mainWindow<(cliId: string) => CliProbeResult>(),
  saveCustomCli: mainWindow<(config: CustomCliConfig) => ClisAndSettings>(),
  deleteCustomCli: mainWindow<(cliId: string) => ClisAndSettings>(),
};

export const skills = {
  list: mainWindow<(bookKey: unknown) => unknown>(),
  importFolder: mainWindow<(bookKey: unknown) => unknown>(),
  importZip: mainWindow<(bookKey: unknown) => unknown>(),
  importPath: mainWindow<(path: string, bookKey?: string) => unknown, { path: string; bookKey?: string }>(
    (path, bookKey) => ({
      path,
      bookKey,
    }),
  ),
  delete: mainWindow<(payload: unknown) => unknown>(),
  setGlobalEnabled: mainWindow<(payload: unknown) => unknown>(),
  setBookEnabled: mainWindow<(payload: unknown) => unknown>(),
  resetBuiltin: mainWindow<(payload: unknown) => unknown>(),
  openFolder: mainWindow<() => unknown>(),
};

export const assistant = {
  getState: mainWindow<(scope: unknown) => unknown>(),
  setBookScope: mainWindow<(scope: unknown) => unknown>(),
  send: mainWindow<(payload: unknown) => unknown>(),
  stop: mainWindow<(scope: unknown) => unknown>(),
  newThread: mainWindow<(payload: unknown) => unknown>(),
  selectThread: mainWindow<(payload: unknown) => unknown>(),
  renameThread: mainWindow<(payload: unknown) => unknown>(),
  deleteThread: mainWindow<(payload: unknown) => unknown>(),
  countLaterChanges: mainWindow<(payload: unknown) => unknown>(),
  undoCheckpoint: mainWindow<(payload: unknown) => unknown>(),
  respondPermission: mainWindow<(payload: unknown) => unknown>(),
  setMode: mainWindow<(payload: unknown) => unknown>(),
  listModes: mainWindow<() => unknown>(),
  saveMode: mainWindow<(payload: unknown) => unknown>(),
  deleteMode: mainWindow<(payload: unknown) => unknown>(),
  resetMode: mainWindow<(payload: unknown) => unknown>(),
  setManuscriptPermission: mainWindow<(payload: unknown) => unknown>(),
};
