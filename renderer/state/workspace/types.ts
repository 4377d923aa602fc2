import type { StoreApi } from 'zustand';
import type { BookshelfCatalog } from '#shared/records/bookshelf';
import type { DraftRecoveryEntry } from '#shared/records/drafts';
import type { ViewState, WorkspaceSearchMatch, WorkspaceSnapshot } from '#shared/records/workspace';
import type { BookTabActions } from './book-tabs';
import type { BufferActions } from './buffers';
import type { EntryActions } from './entries';
import type { SessionActions } from './session';
import type { UnsavedWorkActions } from './unsaved';
import type { Beside, ViewActions } from './views';
import type { WorkspaceActions } from './workspace-actions';

/**
 * A text that becomes a string only when somebody needs it. Otherwise every typed character would copy the half a
 * million characters of a long chapter. An ordinary string fits this type too.
 */
export type TextOnDemand = Pick<string, 'length' | 'toString'>;

/** A document open in this window. Every pane that shows it edits this one buffer. */
export interface OpenFileBuffer {
  /** Stays the same while the document is open, even when it is renamed. Loading the text again gives it a new one. */
  identity: symbol;
  relPath: string;
  name: string;
  /** After an edit of a long document the first reading takes a moment, so use `dirty` where that is enough. */
  content: string;
  /** The text last read from or written to the disk. */
  savedContent: string;
  /**
   * The hash of the file that this text is based on. A save is refused when the file has changed. Absent without a
   * file.
   */
  contentHash?: string;
  /** The file is gone. It is only created again when the writer saves by hand. */
  isGone?: boolean;
  /** The last save failed. */
  isRefused?: boolean;
  dirty: boolean;
  loading: boolean;
  saving: boolean;
  error?: string;
  /** The document is open in a side pane only and has no tab. */
  backgroundOnly?: boolean;
  lastSavedAt?: string;
  /** The text comes from a crash draft. Autosave leaves it alone until the writer has saved it by hand. */
  recoveredFromDraft?: boolean;
}

export interface WorkspaceFields {
  viewMode: 'home' | 'workbench';
  bookshelfCatalog: BookshelfCatalog | null;
  bookshelfLoading: boolean;
  openBookTabs: { bookRoot: string; title: string }[];
  snapshot: WorkspaceSnapshot | null;
  activeBookId: string | null;
  openFiles: Record<string, OpenFileBuffer>;
  activeRelPath: string | null;
  beside: Beside;
  /** A new object for each request, also for the same place. */
  pendingEditorJump: { relPath: string; snippet?: string; line?: number } | null;
  viewStates: Record<string, ViewState>;
  recoverableDrafts: DraftRecoveryEntry[];
  restoringSession: boolean;
  searchQuery: string;
  searchResults: WorkspaceSearchMatch[];
  searchLoading: boolean;
  searchOnlyActiveBook: boolean;
}

export type WorkspaceState = WorkspaceFields &
  WorkspaceActions &
  BufferActions &
  UnsavedWorkActions &
  SessionActions &
  BookTabActions &
  EntryActions &
  ViewActions;

export type GetState = StoreApi<WorkspaceState>['getState'];
export type SetState = StoreApi<WorkspaceState>['setState'];
