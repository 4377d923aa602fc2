/** A vault is a folder of books; a single book is opened by its own folder. */
export type WorkspaceMode = 'vault' | 'single-book';

export interface WorkspaceBook {
  /** "." in a single-book workspace, else the name of the book's folder. */
  id: string;
  title: string;
  /** Real absolute path of the book's folder. */
  bookRoot: string;
  workspaceMode: WorkspaceMode;
}

/** What a window knows of the open workspace; a pop-out's holds only its own book. */
export interface WorkspaceSnapshot {
  workspaceRoot: string;
  workspaceName: string;
  mode: WorkspaceMode;
  books: WorkspaceBook[];
  tree: WorkspaceTreeNode[];
}

export type WorkspaceTreeNode = WorkspaceTreeFolder | WorkspaceTreeFile;

interface WorkspaceTreeEntry {
  /** Equal to `relPath`. */
  id: string;
  name: string;
  /** From the workspace root, with "/" separators. */
  relPath: string;
  /** Absent outside any book. */
  bookId?: string;
}

export interface WorkspaceTreeFolder extends WorkspaceTreeEntry {
  kind: 'folder';
  children: WorkspaceTreeNode[];
}

export interface WorkspaceTreeFile extends WorkspaceTreeEntry {
  kind: 'file';
  extension: DocumentExtension;
}

/** The only kinds of file that are listed, read and written as documents. */
export const ALLOWED_EXTENSIONS = ['.md', '.canvas'] as const;
export type DocumentExtension = (typeof ALLOWED_EXTENSIONS)[number];

export interface WorkspaceFileContent {
  relPath: string;
  name: string;
  extension: DocumentExtension;
  content: string;
  /** SHA-256 of the text; sent back with the next write to notice changes made elsewhere. */
  contentHash: string;
  workspaceRoot: string;
  mtimeMs: number;
  size: number;
}

export interface FileWriteRequest {
  relPath: string;
  content: string;
  /** The write is refused with CONFLICT when the file on disk has another hash. Absent: no check. */
  expectedHash?: string;
  workspaceRoot?: string;
  /** The unsaved text that is kept of this document is no newer, and goes with the write. */
  endsDraft?: boolean;
}

export type FileWriteResult = Pick<WorkspaceFileContent, 'relPath' | 'contentHash' | 'mtimeMs' | 'size'>;

export interface FileRenameResult {
  oldRelPath: string;
  newRelPath: string;
  /** True when a folder became a book and was given a book's files. */
  scaffolded: boolean;
}

export interface ImageDataUrl {
  dataUrl: string;
  mimeType: string;
  relPath: string;
}

export interface WorkspaceChangeEvent {
  type: 'add' | 'change' | 'unlink' | 'addDir' | 'unlinkDir';
  relPath: string;
  workspaceRoot: string;
}

export interface RenamePair {
  from: string;
  to: string;
}

/** Paths are relative to the workspace; pairs keep the order of the batch. */
export interface EntriesRenamed {
  workspaceRoot: string;
  pairs: RenamePair[];
}

export type SearchCategory = 'manuscript' | 'outline' | 'lore' | 'other';

export interface WorkspaceSearchMatch {
  relPath: string;
  bookId: string;
  category: SearchCategory;
  /** Counts from 1. */
  lineNumber: number;
  /** The line, clipped around the hit when it is long. */
  lineText: string;
  /** Where the hit stands in `lineText`. */
  matchStart: number;
  matchEnd: number;
}

/** A folder of a book, by its path from the book's root ("." for the root itself). */
export interface BookFolder {
  bookRoot: string;
  dirRelPath: string;
}

export interface NormalizedChapters {
  /** The names of files in `dirRelPath`, before and after. */
  result: { dirRelPath: string; renamed: RenamePair[] };
  snapshot: WorkspaceSnapshot;
  /** The same renames as paths from the workspace root. */
  renamedRelPaths: RenamePair[];
}

export interface CustomTemplate {
  id: string;
  name: string;
  source: 'book' | 'workspace';
  category: 'all';
  content: string;
  relPath: string;
}

/** Names a book of the caller's workspace; a blank or absent field does not count. */
export interface BookRequest {
  bookId?: string;
  bookRoot?: string;
}

export interface ViewState {
  anchor: number;
  head: number;
  /** In pixels, which lead to another text once the window has another width or the paragraphs above are not measured. */
  scrollTop: number;
  /** The first paragraph in sight: where it begins in the text, and how far below the upper edge it stands. */
  firstInSight?: { from: number; top: number };
}

export interface WorkspaceSession {
  workspaceRoot: string;
  activeBookId: string | null;
  /** In the order of the tabs. */
  openRelPaths: string[];
  activeRelPath: string | null;
  viewStates: Record<string, ViewState>;
  updatedAt: string;
}

export type SessionSaveRequest = Omit<WorkspaceSession, 'workspaceRoot' | 'updatedAt'> & { workspaceRoot?: string };
