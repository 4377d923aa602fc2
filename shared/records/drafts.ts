/** The unsaved text of one document, kept outside the workspace until the document is saved. */
export interface DraftRecoveryEntry {
  workspaceRoot: string;
  relPath: string;
  /** The version on disk that the unsaved edits started from. */
  baseContentHash?: string;
  content: string;
  updatedAt: string;
}

export type DraftSaveRequest = Omit<DraftRecoveryEntry, 'workspaceRoot' | 'updatedAt'> & { workspaceRoot?: string };
