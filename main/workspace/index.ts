export {
  atomicWriteInsideRoot,
  hasBookConfigFile,
  listChapterFiles,
  readBookConfigJson,
  readBookConfigText,
  readStart,
  replaceText,
  resolveBookConfigFile,
  type WriteSnapshot,
  walkMarkdownFiles,
  writeBookConfigJson,
} from './book-files';
export { listBookshelfBookRoots, listBookshelfCatalog, registerBookshelfIpcHandlers } from './bookshelf';
export { readVisibleEntries } from './entries';
export { registerFileCrudIpcHandlers } from './file-operations';
export { detectWorkspaceMode, listWorkspaceBooks, resolveBookRoot, resolveExistingDir } from './modes';
export { readBookOrderSafe, sortEntriesWithOrder } from './order';
export {
  assertExpectedRoot,
  assertInsideBook,
  assertRelPathInsideBook,
  assertStoredDirUnredirected,
  fromWorkspace,
  handlersOfBooks,
  resolveAuthorizedScopedBook,
  resolveScopedBook,
  type ScopedBook,
  verifyUnredirectedDir,
} from './paths/access';
export {
  assertNoSymlinkInChain,
  assertOutsideManuscript,
  assertSafePathInput,
  resolveCanonicalBookRelPath,
} from './paths/path-guards';
export {
  canonicalizePath,
  isSameOrInside,
  isStrictlyInside,
  realPath,
  samePathString,
  statIfThere,
} from './paths/paths';
export {
  assertReachableName,
  assertValidWorkspaceRelParts,
  normalizeWorkspaceRelPath,
  relPathFrom,
} from './paths/rel-paths';
export { readDocumentText } from './paths/targets';
export { DraftRecoveryStore } from './recovery/drafts';
export { BookTimeMachineService } from './recovery/time-machine';
export { registerTimeMachineIpcHandlers } from './recovery/time-machine-operations';
export { WorkspaceRuntimeController } from './runtime';
export { searchWorkspaceFiles } from './search';
export { registerSessionIpcHandlers } from './sessions/session-operations';
export { WorkspaceSessionStore } from './sessions/sessions';
export { createWorkspaceSyncHooks } from './sync-hooks';
export { buildWorkspaceSnapshot } from './tree';
export { writeWorkspaceFile } from './workspace-files';
export { registerWorkspaceIpcHandlers } from './workspace-operations';
