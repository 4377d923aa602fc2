import { anyWindow, mainWindow } from '../operation';

export const settings = {
  getApp: anyWindow<() => unknown>(),
  updateApp: anyWindow<(patch: unknown) => unknown>(),
  getProviders: anyWindow<() => unknown>(),
  saveProvider: mainWindow<(payload: unknown) => unknown>(),
  testProvider: mainWindow<(payload: unknown) => unknown>(),
  listApiConnections: anyWindow<() => unknown>(),
  saveApiConnection: mainWindow<(payload: unknown) => unknown>(),
  deleteApiConnection: mainWindow<(id: unknown) => unknown>(),
  fetchApiModels: mainWindow<(payload: unknown) => unknown>(),
  testApiConnection: mainWindow<(payload: unknown) => unknown>(),
  getHarnesses: anyWindow<() => unknown>(),
  refreshHarnesses: anyWindow<() => unknown>(),
  setActiveHarness: mainWindow<(harnessId: unknown) => unknown>(),
  setChannelTarget: mainWindow<(payload: unknown) => unknown>(),
  listClis: anyWindow<(forceRefresh: unknown) => unknown>(),
  probeCli: mainWindow<(cliId: unknown) => unknown>(),
  saveCustomCli: mainWindow<(config: unknown) => unknown>(),
  deleteCustomCli: mainWindow<(cliId: unknown) => unknown>(),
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
