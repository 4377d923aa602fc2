import { anyWindow, mainWindow } from '../operation';

export const reference = {
  listOverview: anyWindow<() => unknown>(),
  importDialog: mainWindow<() => unknown>(),
  importFile: mainWindow<(filePath: unknown) => unknown>(),
  deleteWork: mainWindow<(workId: unknown) => unknown>(),
  search: anyWindow<(payload: unknown) => unknown>(),
  readRange: anyWindow<(payload: unknown) => unknown>(),
  setExternalDb: mainWindow<(dbPath: unknown) => unknown>(),
  pickExternalDb: mainWindow<() => unknown>(),
};

export const kb = {
  getOverview: anyWindow<(bookKey: unknown) => unknown>(),
  pickAndAddMount: mainWindow<(payload: unknown) => unknown>(),
  removeMount: mainWindow<(payload: unknown) => unknown>(),
  updateMountScope: mainWindow<(payload: unknown) => unknown>(),
  syncMount: anyWindow<(payload: unknown) => unknown>(),
  syncAll: anyWindow<(bookKey: unknown) => unknown>(),
  listTree: anyWindow<(payload: unknown) => unknown>(),
  search: anyWindow<(payload: unknown) => unknown>(),
  readDoc: anyWindow<(docId: string, bookKey?: string) => unknown, { docId: string; bookKey?: string }>(
    (docId, bookKey) => ({ docId, bookKey }),
  ),
  readRange: anyWindow<(payload: unknown) => unknown>(),
};

export const kbConnector = {
  getOverview: anyWindow<(bookKey: unknown) => unknown>(),
  pickLocalPath: mainWindow<(payload: unknown) => unknown>(),
  add: mainWindow<(payload: unknown) => unknown>(),
  update: mainWindow<(payload: unknown) => unknown>(),
  remove: mainWindow<(payload: unknown) => unknown>(),
  updateScope: mainWindow<(payload: unknown) => unknown>(),
  onboard: mainWindow<(payload: unknown) => unknown>(),
  readProfile: anyWindow<(payload: unknown) => unknown>(),
  saveProfile: mainWindow<(payload: unknown) => unknown>(),
};
