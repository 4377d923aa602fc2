/** A book's ledger of hints planted for later. */
export interface ForeshadowStore {
  version: 1;
  updatedAt: string;
  /** Newest first. */
  items: ForeshadowItem[];
}

export type ForeshadowStatus = 'open' | 'resolved';

export interface ForeshadowItem {
  id: string;
  /** The document that holds the passage, relative to the book. */
  relPath: string;
  anchorText: string;
  /** Up to 24 characters on either side, to find the passage among equal ones. */
  contextBefore: string;
  contextAfter: string;
  note: string;
  status: ForeshadowStatus;
  /** The document where the hint pays off; only while resolved. */
  resolvedRelPath?: string;
  createdAt: string;
  updatedAt: string;
}

export type ForeshadowInput = Pick<ForeshadowItem, 'relPath' | 'anchorText'> &
  Partial<Pick<ForeshadowItem, 'id' | 'contextBefore' | 'contextAfter' | 'note' | 'status' | 'resolvedRelPath'>>;
