/** "external" is the reference database that the user attached read-only. */
export type ReferenceSource = 'local' | 'external';

export interface ReferenceWork {
  workId: string;
  title: string;
  author: string;
  sourceFormat: 'txt' | 'epub' | 'md' | 'sqlite';
  chapterCount: number;
  paragraphCount: number;
  /** ISO 8601; empty for external works. */
  createdAt: string;
  source: ReferenceSource;
}

export interface ReferenceOverview {
  /** Local works first. */
  works: ReferenceWork[];
  externalDbPath: string | null;
  externalWorksCount: number;
  externalDbError?: string;
}

export interface ReferenceSearchRequest {
  query: string;
  mode?: string;
  /** None or an empty list: all works. */
  workIds?: string[];
  /** Narrow the hits of the external database only. */
  categories?: string[];
  limit?: number;
}

export interface ReferenceSearchResult {
  /** False when there is nothing to search in. */
  available: boolean;
  jobId: string;
  query: string;
  hits: ReferenceHit[];
  totalCount: number;
  /** For the writer. */
  message: string;
}

/** Ordinals number the paragraphs of a volume from 1. */
export interface ReferenceHit {
  hitId: string;
  source: ReferenceSource;
  workId: string;
  workTitle: string;
  volumeId: string;
  volumeTitle: string;
  chapterTitle: string;
  startOrdinal: number;
  endOrdinal: number;
  snippet: string;
  score: number;
  category: 'passage' | 'scene' | 'character' | 'setting';
  /** Of external hits. */
  cardId?: string;
}

/** `start` and `end` count where `startOrdinal` and `endOrdinal` are absent; as text they may read "p012". */
export interface ReferenceRangeRequest {
  workId?: string;
  volumeId: string;
  /** Of external works. */
  revisionId?: string;
  source?: ReferenceSource;
  startOrdinal?: number;
  endOrdinal?: number;
  start?: string | number;
  end?: string | number;
  beforeCount?: number;
  afterCount?: number;
}

export interface ReferenceRange {
  workId: string;
  workTitle: string;
  volumeId: string;
  volumeTitle: string;
  paragraphs: NumberedParagraph[];
  /** What was read, with the paragraphs around what was asked for. */
  startOrdinal: number;
  endOrdinal: number;
  totalParagraphs: number;
  hasMoreBefore: boolean;
  hasMoreAfter: boolean;
  source: ReferenceSource;
}

export interface NumberedParagraph {
  ordinal: number;
  chapterTitle?: string;
  text: string;
}
