import { anyWindow, mainWindow } from '../operation';

export const board = {
  read: anyWindow<(payload: unknown) => unknown>(),
  write: anyWindow<(payload: unknown) => unknown>(),
  patch: anyWindow<(payload: unknown) => unknown>(),
  getAutoOutline: anyWindow<(payload: unknown) => unknown>(),
  getOutlinePresetData: anyWindow<(payload: unknown) => unknown>(),
};

export const foreshadow = {
  list: anyWindow<(payload: unknown) => unknown>(),
  upsert: anyWindow<(payload: unknown) => unknown>(),
  toggleStatus: anyWindow<(payload: unknown) => unknown>(),
  delete: anyWindow<(payload: unknown) => unknown>(),
};

export const cards = {
  list: anyWindow<(payload: unknown) => unknown>(),
  upsert: anyWindow<(payload: unknown) => unknown>(),
  delete: anyWindow<(payload: unknown) => unknown>(),
  exportToMd: anyWindow<(payload: unknown) => unknown>(),
};

export const graph = {
  getEntityGraph: anyWindow<(payload: unknown) => unknown>(),
};

export const book = {
  getIndex: anyWindow<(payload: unknown) => unknown>(),
  getWritingStats: anyWindow<(payload: unknown) => unknown>(),
  getPrefs: anyWindow<(payload: unknown) => unknown>(),
  savePrefs: anyWindow<(payload: unknown) => unknown>(),
  resolveExpansionMaterials: anyWindow<(payload: unknown) => unknown>(),
  listAllMaterials: anyWindow<(payload: unknown) => unknown>(),
};

export const expansion = {
  generate: anyWindow<(payload: unknown) => unknown>(),
  cancel: anyWindow<(requestId: unknown) => unknown>(),
};

export const timeMachine = {
  record: anyWindow<(payload: unknown) => unknown>(),
  list: anyWindow<(payload: unknown) => unknown>(),
  get: anyWindow<(payload: unknown) => unknown>(),
  restore: anyWindow<(payload: unknown) => unknown>(),
};

export const exporting = {
  listVolumes: anyWindow<(payload: unknown) => unknown>(),
  preview: anyWindow<(payload: unknown) => unknown>(),
  run: mainWindow<(payload: unknown) => unknown>(),
};
