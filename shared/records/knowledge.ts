import type { NumberedParagraph } from './reference';

/** Books for which something is switched on or off in spite of its default, by book. */
export type BookScopes = Record<string, boolean>;

/** The state of a mount or connector in the book that the request named. */
export interface BookEnablement {
  enabledByDefault: boolean;
  /** Empty for pop-outs. */
  bookScopes: BookScopes;
  effectiveEnabled: boolean;
  /** Null: the default holds. */
  currentBookOverride: boolean | null;
}

/** A folder of the user's, indexed read-only. */
export interface KbMountStatus extends BookEnablement {
  id: string;
  name: string;
  rootPath: string;
  createdAt: string;
  lastSyncedAt?: string | null;
  lastError?: string | null;
  docCount: number;
  noteCount: number;
  longWorkCount: number;
  chunkCount: number;
  syncing: boolean;
}

/** The totals cover all mounts, enabled or not. */
export interface KbOverview {
  mounts: KbMountStatus[];
  totalDocs: number;
  totalNotes: number;
  totalLongWorks: number;
  activeMountCount: number;
}

export interface KbSyncProgress {
  mountId: string;
  mountName: string;
  phase: 'scanning' | 'indexing' | 'cleaning' | 'done' | 'error';
  processedFiles: number;
  totalFiles: number;
  currentFile?: string;
  message?: string;
}

/** Without `rootPath` the user picks the folder, with it they confirm it. */
export interface KbAddMountRequest {
  bookKey?: string | null;
  /** In force for this book and by default for no other. */
  enableForBook?: boolean;
  rootPath?: string;
  name?: string;
  enabledByDefault?: boolean;
}

export interface KbPickMountResult {
  canceled: boolean;
  mount?: KbMountStatus;
  overview: KbOverview;
}

/** What is absent stays as it is; a `bookEnabled` of null goes back to the default. */
export interface ScopeChange {
  bookKey?: string | null;
  bookEnabled?: boolean | null;
  enabledByDefault?: boolean;
  name?: string;
}

export type KbDocFormat = 'md' | 'txt' | 'epub' | 'docx' | 'canvas';
export type KbDocKind = 'note' | 'long_work';

export interface KbDocFilter {
  bookKey?: string | null;
  mountId?: string;
  folderPrefix?: string;
  docKind?: KbDocKind;
  limit?: number;
}

interface KbDocIdentity {
  docId: string;
  mountId: string;
  mountName: string;
  /** From the mount's root. */
  relPath: string;
  title: string;
  docKind: KbDocKind;
}

interface KbDocFacts extends KbDocIdentity {
  format: KbDocFormat;
  charCount: number;
  paragraphCount: number;
  tags: string[];
  aliases: string[];
  headings: string[];
}

export interface KbDocSummary extends KbDocFacts {
  folderPath: string;
  updatedAt: string;
}

export interface KbTree {
  /** All mounts, also those not enabled for the book. */
  mounts: KbMountStatus[];
  /** Count only the documents listed here. */
  folders: { mountId: string; mountName: string; folderPath: string; docCount: number }[];
  docs: KbDocSummary[];
  totalDocs: number;
}

export interface KbSearchHit extends KbDocIdentity {
  hitId: string;
  format: KbDocFormat;
  chapterTitle?: string;
  paragraphStart: number;
  paragraphEnd: number;
  snippet: string;
  score: number;
  tags: string[];
}

export interface KbSearchResult {
  /** False when no mount is enabled for the book. */
  available: boolean;
  query: string;
  hits: KbSearchHit[];
  totalCount: number;
  activeMountCount: number;
  /** For the writer. */
  message: string;
}

export interface KbDocContent extends KbDocFacts {
  /** A note's whole text, or the opening of a long work. */
  content: string;
  truncated: boolean;
  /** How to read on. */
  guidance?: string;
  docSha256?: string;
}

export interface KbRangeRequest {
  docId: string;
  bookKey?: string | null;
  startIdx?: number;
  endIdx?: number;
  beforeCount?: number;
  afterCount?: number;
}

export interface KbDocRange extends KbDocIdentity {
  paragraphs: NumberedParagraph[];
  startOrdinal: number;
  endOrdinal: number;
  totalParagraphs: number;
  hasMoreBefore: boolean;
  hasMoreAfter: boolean;
  docSha256?: string;
}
