/**
 * What a pop-out is bound to from the moment it opens: the paths are real ones. It works inside its
 * book alone; a document that belongs to no book (at the top of a vault) has none.
 */
export type PopoutBinding = PopoutFileBinding | PopoutBoardBinding;

export interface PopoutFileBinding {
  readonly kind: 'file';
  readonly workspaceRoot: string;
  /** From the workspace root, with "/" separators. */
  readonly relPath: string;
  readonly bookRoot: string | null;
}

export interface PopoutBoardBinding {
  readonly kind: 'board';
  readonly workspaceRoot: string;
  readonly bookRoot: string;
}
