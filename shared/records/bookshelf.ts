import type { WorkspaceMode } from './workspace';

/** What the shelf knows of a book without reading its text. */
export interface BookshelfBook {
  /** The folder's name in the primary vault, "." for a standalone book. */
  id: string;
  title: string;
  bookRoot: string;
  /** The workspace to open for this book. */
  workspaceRoot: string;
  workspaceMode: WorkspaceMode;
  source: 'primary-vault' | 'standalone';
}

export interface BookshelfEntry extends BookshelfBook {
  wordCount: number;
  /** The words of some chapters are not counted yet. */
  counting?: true;
  chapterCount: number;
  updatedAt: string;
  /** Present when the book shows a picture of the writer's, which wins over the preset; each picture has its own. */
  coverVersion?: string;
  /** That picture, unless it is too large to travel with the whole shelf: `readCover` answers any. */
  coverDataUrl?: string;
  coverPresetId?: CoverPresetId;
  /** 0 to 5, from the title: chooses the cover of a book that has neither picture nor preset. */
  coverColorIndex: number;
}

export interface BookshelfCatalog {
  primaryVaultPath: string | null;
  primaryVaultName: string | null;
  /** Where a first book would go; present only without a primary vault, and may not exist yet. */
  defaultVaultPath?: string;
  defaultVaultName?: string;
  books: BookshelfEntry[];
}

export const DEFAULT_COVER_PRESET_IDS = [
  'poster-01',
  'poster-02',
  'poster-03',
  'poster-04',
  'poster-05',
  'poster-06',
  'poster-07',
  'poster-08',
] as const;
export type CoverPresetId = (typeof DEFAULT_COVER_PRESET_IDS)[number];

export const MAX_COVER_BYTES = 5 * 1024 * 1024;
export const MAX_LISTED_COVER_BYTES = 64 * 1024;

export interface CreateBookshelfBookRequest {
  title: string;
  /** Absent: the primary vault. */
  parentDir?: string;
  coverImagePath?: string;
  coverPresetId?: string;
  /** Knowledge mounts and connectors that the new book may use from the start. */
  kbMountIds?: string[];
  kbConnectorIds?: string[];
}

export interface CreatedBookshelfBook {
  bookRoot: string;
  workspaceRoot: string;
  bookId: string;
  catalog: BookshelfCatalog;
}

/** `canceled`: the writer closed the folder dialog and nothing changed. */
export interface BookshelfFolderChoice {
  canceled: boolean;
  /** Whether the shelf shows no book of the chosen folder. */
  nothingShown?: boolean;
  catalog: BookshelfCatalog;
}

export interface DeletedBook {
  deleted: true;
  trashedPath: string;
  catalog: BookshelfCatalog;
}

export type PickedPath = { canceled: true } | { canceled: false; path: string };
