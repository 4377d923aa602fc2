export {
  asideName,
  atomicWriteFile,
  atomicWriteFiles,
  atomicWriteJson,
  flushFolder,
  jsonText,
  keepBadCopy,
  makeFolder,
  readJson,
  writeFlushed,
} from './atomic-write';
export {
  hasBookConfigFile,
  inOneGo,
  readBookConfigJson,
  readBookConfigText,
  resolveBookConfigFile,
  writeBookConfigJson,
} from './book-config';
export {
  atomicWriteInsideRoot,
  listChapterFiles,
  makeFolderInside,
  readStart,
  replaceText,
  type WriteSnapshot,
  walkMarkdownFiles,
} from './book-files';
export { BookRecord } from './book-record';
export {
  detectWorkspaceMode,
  findBookMark,
  isIgnoredVaultFolder,
  listWorkspaceBooks,
  resolveBookRoot,
  resolveExistingDir,
  TEMPLATE_DIR_NAMES,
} from './books';
export { isNamedAlike, pathAsNamed, readEntries, readVisibleEntries } from './entries';
export {
  isPlainName,
  normalizeBookDirKey,
  type OrderConfig,
  readBookOrderSafe,
  replaceNames,
  sortEntriesWithOrder,
  storeFolderOrder,
  syncOrderOnDelete,
  syncOrderOnRename,
} from './order';
export {
  assertExistingAncestorsInside,
  assertNoSymlinkInChain,
  assertOutsideManuscript,
  assertSafePathInput,
  realPathInside,
  resolveCanonicalBookRelPath,
} from './path-guards';
export {
  canonicalizePath,
  canonicalizePlannedPath,
  composed,
  foldCase,
  isSameOrInside,
  isStrictlyInside,
  normalizePathKey,
  type RealPath,
  realPath,
  sameCanonicalPath,
  samePathString,
  statIfThere,
} from './paths';
export { createDefaultBookPrefs, readBookPrefs, writeBookPrefs } from './prefs';
export {
  assertAllowedExtension,
  assertReachableName,
  assertUtf8Name,
  assertValidWorkspaceRelParts,
  normalizeWorkspaceRelPath,
  readRelParts,
  relPathFrom,
} from './rel-paths';
export { remove, rename } from './rename';
export {
  assertExpectedRoot,
  assertInsideBook,
  assertRelPathInsideBook,
  assertStoredBookUnredirected,
  assertStoredDirUnredirected,
  fromWorkspace,
  requireWorkspace,
  resolveScopedBook,
  type ScopedBook,
  verifyUnredirectedDir,
} from './scoped-book';
export {
  assertInBook,
  computeContentHash,
  fetched,
  MAX_OPEN_BYTES,
  MAX_READ_BYTES,
  readDocumentBytes,
  readDocumentText,
  resolveOwningBook,
  resolveWorkspaceTarget,
} from './targets';
export { listZipEntries } from './zip';
