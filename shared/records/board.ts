import type { BookCardColor } from './cards';

/** A book's story board. Positions and sizes are in the board's own units. */
export interface BoardDocument {
  version: 3;
  updatedAt: string;
  activePageId: string;
  /** At least one. */
  pages: CanvasPage[];
}

export interface CanvasPage {
  id: string;
  name: string;
  edgeStyle: 'polyline' | 'smooth';
  frames: BoardFrame[];
  placements: CardPlacement[];
  edges: StoryEdge[];
}

export interface BoardPosition {
  x: number;
  y: number;
}

export interface BoardSize {
  width: number;
  height: number;
}

export interface BoardFrame {
  id: string;
  title: string;
  color?: BookCardColor;
  position: BoardPosition;
  size: BoardSize;
}

/** A card of the card box on a page; the card owns the text, and may be placed many times. */
export interface CardPlacement {
  id: string;
  cardId: string;
  position: BoardPosition;
  size?: BoardSize;
}

/** Joins two placements of one page, never frames. */
export interface StoryEdge {
  id: string;
  source: string;
  target: string;
  label?: string;
  dashed?: boolean;
}

/** Without `pageId` an operation works on the active page; "upsert" replaces in place by id or appends. */
export type BoardPatchOp =
  | { op: 'upsertPage'; page: CanvasPage }
  | { op: 'deletePage'; id: string }
  | { op: 'setActivePage'; id: string }
  | { op: 'upsertPlacement'; pageId?: string; placement: CardPlacement }
  | { op: 'deletePlacement'; pageId?: string; id: string }
  | { op: 'upsertFrame'; pageId?: string; frame: BoardFrame }
  | { op: 'deleteFrame'; pageId?: string; id: string }
  | { op: 'upsertEdge'; pageId?: string; edge: StoryEdge }
  | { op: 'deleteEdge'; pageId?: string; id: string }
  | ({ op: 'replacePageContent'; pageId?: string } & Pick<CanvasPage, 'frames' | 'placements' | 'edges'> &
      Partial<Pick<CanvasPage, 'name' | 'edgeStyle'>>);

/** One entry of the outline that is read from the book's folders; parents come before their children. */
export interface AutoOutlineItem {
  id: string;
  /** Null for a section. */
  parentId: string | null;
  title: string;
  kind: 'section' | 'folder' | 'outline' | 'chapter';
  bookRelPath: string;
  /** Files only, like `synopsis`. */
  workspaceRelPath?: string;
  synopsis?: string;
  /** Of a folder or section: everything below it. */
  wordCount: number;
  order: number;
}

export interface OutlinePresetData {
  sourceDir: string;
  tree: OutlinePresetNode[];
  /** By book-relative path; holds the files asked for besides those of the tree. */
  summariesByRelPath: Record<string, string>;
}

export type OutlinePresetNode = OutlinePresetDir | OutlinePresetFile;

export interface OutlinePresetDir {
  kind: 'dir';
  name: string;
  bookRelPath: string;
  order: number;
  children: OutlinePresetNode[];
}

export interface OutlinePresetFile {
  kind: 'file';
  title: string;
  bookRelPath: string;
  workspaceRelPath: string;
  synopsis: string;
  order: number;
}
