import type { ExportTitleMode } from './settings';

export const EXPORT_FORMATS = ['txt', 'epub', 'docx'] as const;
export type ExportFormat = (typeof EXPORT_FORMATS)[number];

/** What a book without a title is called. */
export const UNNAMED_BOOK = '未命名作品';

/** A folder of the manuscript, or the chapters that lie in none. */
export interface ExportVolumeChoice {
  name: string;
  relPath: string;
  chapterCount: number;
}

export interface ExportSelection {
  /** Absent or empty: the whole book. */
  volumeNames?: string[];
  /** Absent: "smart_dedupe". */
  titleMode?: ExportTitleMode;
}

export interface ExportRunRequest extends ExportSelection {
  bookTitle: string;
  author?: string;
  format: ExportFormat;
}

export interface ExportTotals {
  volumeCount: number;
  chapterCount: number;
  wordCount: number;
}

export interface ExportPreview extends ExportTotals {
  chapters: ExportPreviewChapter[];
}

export interface ExportPreviewChapter {
  /** Both paths are relative to the book. */
  relPath: string;
  bookRelPath: string;
  volumeTitle: string;
  title: string;
  wordCount: number;
  hasLeadingH1: boolean;
}

export interface ExportResult extends ExportTotals {
  outputPath: string;
  format: ExportFormat;
  /** The writer closed the save dialog; nothing was written. */
  canceled?: boolean;
}
