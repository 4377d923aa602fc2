import { anyWindow, mainWindow, type PathRequest, withRoot } from '../operation';

export const workspace = {
  getSettings: anyWindow<() => unknown>(),
  setTheme: anyWindow<(theme: unknown) => unknown>(),
  pickFolder: mainWindow<() => unknown>(),
  open: anyWindow<(workspaceRoot: unknown) => unknown>(),
  createDemoVault: mainWindow<(parentDir: unknown) => unknown>(),
  refresh: anyWindow<() => unknown>(),
  close: mainWindow<() => unknown>(),
  removeRecent: mainWindow<(path: unknown) => unknown>(),
  createBook: mainWindow<(title: unknown) => unknown>(),
  search: mainWindow<(payload: unknown) => unknown>(),
  reorderDirectory: mainWindow<(payload: unknown) => unknown>(),
  normalizeChapters: mainWindow<(payload: unknown) => unknown>(),
  listTemplates: mainWindow<(payload: unknown) => unknown>(),
};

export const bookshelf = {
  list: mainWindow<() => unknown>(),
  setPrimaryVault: mainWindow<(folderPath: unknown) => unknown>(),
  importLocalBook: mainWindow<(folderPath: unknown) => unknown>(),
  createBook: mainWindow<(payload: unknown) => unknown>(),
  pickCoverImage: mainWindow<() => unknown>(),
  setCover: mainWindow<(payload: unknown) => unknown>(),
  setCoverPreset: mainWindow<(payload: unknown) => unknown>(),
  clearCover: mainWindow<(payload: unknown) => unknown>(),
  removeFromShelf: mainWindow<(payload: unknown) => unknown>(),
  deleteBook: mainWindow<(payload: unknown) => unknown>(),
  revealFolder: mainWindow<(payload: unknown) => unknown>(),
};

export const drafts = {
  save: anyWindow<(payload: unknown) => unknown>(),
  clear: anyWindow<(payload: unknown) => unknown>(),
  listForWorkspace: anyWindow<(workspaceRoot: unknown) => unknown>(),
};

export const session = {
  load: mainWindow<(workspaceRoot: unknown) => unknown>(),
  save: mainWindow<(payload: unknown) => unknown>(),
};

export const file = {
  read: anyWindow<(relPath: string, workspaceRoot?: string) => unknown, PathRequest>(withRoot),
  write: anyWindow<(payload: unknown) => unknown>(),
  create: mainWindow<(payload: unknown) => unknown>(),
  createFolder: mainWindow<(relPath: string, workspaceRoot?: string) => unknown, PathRequest>(withRoot),
  rename: anyWindow<(payload: unknown) => unknown>(),
  delete: mainWindow<(relPath: string, workspaceRoot?: string) => unknown, PathRequest>(withRoot),
  readImageDataUrl: anyWindow<(payload: unknown) => unknown>(),
};

export const window = {
  openPopout: anyWindow<(payload: unknown) => unknown>(),
  openBoardPopout: anyWindow<(payload: unknown) => unknown>(),
  focusMainAndOpenFile: anyWindow<(relPath: string, workspaceRoot?: string) => { ok: true }, PathRequest>(withRoot),
  ackCloseCheck: anyWindow<(payload: { requestId: string }) => { ok: boolean }>(),
  confirmClose: anyWindow<(payload: { requestId: string; allow: boolean }) => { ok: boolean }>(),
  /** Only file pop-outs report; what they report is tied to the file they are bound to. */
  reportDirtyState: anyWindow<(payload: { dirty: boolean }) => { ok: true }>(),
  getDirtyPopoutPaths: mainWindow<() => string[]>(),
  minimize: anyWindow<() => { ok: true }>(),
  toggleMaximize: anyWindow<() => { maximized: boolean }>(),
  close: anyWindow<() => { ok: true }>(),
  isMaximized: anyWindow<() => { maximized: boolean }>(),
};

export const clipboard = {
  readText: anyWindow<() => string>(),
};

export const updater = {
  getState: anyWindow<() => unknown>(),
  check: anyWindow<(options: unknown) => unknown>(),
  download: mainWindow<() => unknown>(),
  install: mainWindow<() => unknown>(),
  openReleasePage: anyWindow<() => unknown>(),
  openDownloadUrl: anyWindow<() => unknown>(),
};
