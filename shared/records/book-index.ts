import type { BookNote, LinkSource } from './book';

/**
 * How the index of a book travels to a page: the whole is megabytes, so that the page is told only of
 * the notes that have changed, and only once of each link.
 */
export interface BookIndexChanges {
  bookId: string;
  /** Those that are new or have changed. */
  notes: IndexedNote[];
  /** The paths of all notes in their order, when that has changed; others are gone. */
  order?: string[];
  /** Where the page now stands, to be sent with its next request. */
  position: BookIndexPosition;
}

export interface BookIndexPosition {
  /** Of the index as the back end holds it. Another one has nothing to do with what was told before. */
  index: string;
  /** The last change that was told. */
  change: number;
  /** There is more to be told at once. */
  isPartial: boolean;
}

/** A note and what it says of others. */
export interface IndexedNote {
  note: BookNote;
  lines: IndexedLine[];
}

export interface IndexedLine {
  lineNumber: number;
  snippet: string;
  /** The targets are paths from the workspace. */
  links: { target: string; term: string; source: LinkSource }[];
}
