import type { ThemeMode } from '../themes';

export interface BookPreferences {
  version: 1;
  dailyWordGoal: number;
  firstLineIndent: boolean;
  entityHighlightEnabled: boolean;
  typewriterMode: boolean;
  theme?: ThemeMode;
  coverPresetId?: string;
}

export interface BookWritingStats {
  bookId: string;
  totalManuscriptWords: number;
  /** Words gained since the first look of the day, never below 0. */
  todayDelta: number;
  dailyWordGoal: number;
  /** 0 to 999. */
  progressPercent: number;
  /** YYYY-MM-DD, local time. */
  date: string;
}

export type MaterialKind = 'outline' | 'character' | 'setting';
export type NoteKind = MaterialKind | 'memory' | 'log' | 'chapter' | 'other';

/** `relPath` is relative to the workspace, `bookRelPath` to the book. */
export interface BookIndex {
  bookId: string;
  notes: BookNote[];
  /** Longest term first. */
  entities: EntityTerm[];
  /** By the target's `relPath`; a note that nobody links to has no key. */
  backlinksByTarget: Record<string, Backlink[]>;
  /** By the source's `relPath`; one link for each target, in line order. */
  outgoingBySource: Record<string, OutgoingLink[]>;
}

export interface BookNote {
  relPath: string;
  bookRelPath: string;
  name: string;
  title: string;
  kind: NoteKind;
  aliases: string[];
  summary: string;
  /** The names written in the note's wiki links. */
  outgoingLinks: string[];
}

/** One name under which a note is mentioned; a note has one for its file name, title and each alias. */
export interface EntityTerm {
  term: string;
  relPath: string;
  bookRelPath: string;
  title: string;
  kind: MaterialKind;
  summary: string;
  aliases: string[];
}

/** Written as a wiki link, or a plain mention. */
export type LinkSource = 'wikilink' | 'auto';

export interface Backlink {
  sourceRelPath: string;
  sourceTitle: string;
  lineNumber: number;
  snippet: string;
  source: LinkSource;
}

export interface OutgoingLink {
  targetRelPath: string;
  targetBookRelPath: string;
  targetTitle: string;
  targetKind: NoteKind;
  /** The text that linked. */
  term: string;
  lineNumber: number;
  snippet: string;
  source: LinkSource;
}

export interface EntityGraph {
  bookId: string;
  includeOutline: boolean;
  nodes: EntityGraphNode[];
  /** At most one for each ordered pair of nodes. */
  links: EntityGraphLink[];
}

export interface EntityGraphNode {
  /** The book-relative path. */
  id: string;
  title: string;
  bookRelPath: string;
  workspaceRelPath: string;
  kind: MaterialKind;
  aliases: string[];
  summary: string;
  degree: number;
}

export interface EntityGraphLink {
  id: string;
  source: string;
  target: string;
  /** Plain mentions count as wiki links. */
  origin: 'yaml_relation' | 'wikilink';
  label?: string;
}
