export {
  assertExpectedRoot,
  assertInsideBook,
  assertRelPathInsideBook,
  assertStoredDirUnredirected,
  fromWorkspace,
  resolveAuthorizedScopedBook,
  resolveScopedBook,
  type ScopedBook,
  verifyUnredirectedDir,
} from './access';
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
export { DraftRecoveryStore } from './drafts';
export { readVisibleEntries } from './entries';
export { registerFileCrudIpcHandlers } from './file-operations';
export { detectWorkspaceMode, listWorkspaceBooks, resolveBookRoot, resolveExistingDir } from './modes';
export { readBookOrderSafe, sortEntriesWithOrder } from './order';
export {
  assertNoSymlinkInChain,
  assertOutsideManuscript,
  assertSafePathInput,
  resolveCanonicalBookRelPath,
} from './path-guards';
export { canonicalizePath, isSameOrInside, isStrictlyInside, realPath, samePathString, statIfThere } from './paths';
export {
  assertReachableName,
  assertValidWorkspaceRelParts,
  normalizeWorkspaceRelPath,
  relPathFrom,
} from './rel-paths';
export { WorkspaceRuntimeController } from './runtime';
export { DEFAULT_LOG_TEMPLATE, DEFAULT_MEMORY_TEMPLATE } from './scaffold';
export { searchWorkspaceFiles } from './search';
export { registerSessionIpcHandlers } from './session-operations';
export { WorkspaceSessionStore } from './sessions';
export { createWorkspaceSyncHooks } from './sync-hooks';
export { readDocumentText } from './targets';
export { BookTimeMachineService } from './time-machine';
export { registerTimeMachineIpcHandlers } from './time-machine-operations';
export { buildWorkspaceSnapshot } from './tree';
export { writeWorkspaceFile } from './workspace-files';
export { registerWorkspaceIpcHandlers } from './workspace-operations';
