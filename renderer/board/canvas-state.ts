import type { Edge, Node, OnEdgesChange, OnNodesChange, ReactFlowInstance } from '@xyflow/react';
import { create } from 'zustand';
import type { BoardFrame, BoardPosition, CanvasPage } from '#shared/records/board';
import type { BookCard, BookCardColor } from '#shared/records/cards';
import type { CardExportTarget } from '../cards/export-card-to-doc';
import { useBoardStore } from '../state/board-store';
import { samePathHere } from '../state/workspace-path';

export type StickyCardNode = Node<
  {
    /** Null when the card box no longer holds the card. */
    card: BookCard | null;
    /** The summary of the document that the card came from. */
    docPreview?: string;
    isBrokenLink: boolean;
    /** The card's document is the one that is being written. */
    isActiveFile: boolean;
    isInlineEditing: boolean;
  },
  'stickyCard'
>;
export type StoryFrameNode = Node<{ title: string; color: BookCardColor }, 'storyFrame'>;
export type StoryNode = StickyCardNode | StoryFrameNode;
export type StoryFlowEdge = Edge;

/** What the menu of the canvas was opened on. */
export type CanvasContextTarget = {
  /** In the window. */
  screenPos: BoardPosition;
} & (
  | { kind: 'pane' /** The same point on the board. */; flowPos: BoardPosition }
  | { kind: 'frame'; frame: BoardFrame }
  | {
      kind: 'card';
      placementId: string;
      card: BookCard | null;
      /** What the menu acts on: the selection when it contains the card, otherwise the card alone. */
      selectedPlacementIds: string[];
    }
);

/** What the writer is doing on one page. Another page begins without it. */
interface PageState {
  /** The placement whose card is being written on the board itself. */
  inlineEditPlacementId: string | null;
  /** The card in the large editor. */
  detailCardId: string | null;
  exportDocTarget: CardExportTarget | null;
  /** The frame or the edge that the inspector shows. */
  editingFrameId: string | null;
  editingEdgeId: string | null;
  /** Cards only, in the order in which the canvas reports them. */
  selectedPlacementIds: string[];
  contextTarget: CanvasContextTarget | null;
}

interface CanvasFields extends PageState {
  /** The page that is shown. */
  pageId: string;
  /** What the canvas draws: the page, with what is being dragged and selected. */
  nodes: StoryNode[];
  edges: StoryFlowEdge[];
  /** What is in the writer's hand. The board's own places for these wait until they are let go. */
  movingNodeIds: ReadonlySet<string>;
  /** The mounted canvas, for its view and its coordinates. */
  flow: ReactFlowInstance<StoryNode, StoryFlowEdge> | null;
  /** How often each frame was asked to edit its title. */
  renameFrameSignalById: Record<string, number>;
  importingOutline: boolean;
}

interface CanvasActions {
  onNodesChange: OnNodesChange<StoryNode>;
  onEdgesChange: OnEdgesChange<StoryFlowEdge>;
  clearSelectionAndInspector(): void;
  showPage(pageId: string): void;
}

const NOTHING_OPEN: PageState = {
  inlineEditPlacementId: null,
  detailCardId: null,
  exportDocTarget: null,
  editingFrameId: null,
  editingEdgeId: null,
  selectedPlacementIds: [],
  contextTarget: null,
};

/**
 * The canvas of this window. Everything here is gone with it: what is to last is sent to the board store and the card
 * store, by the functions in `card-actions.ts`, `frame-edge-actions.ts` and `canvas-transfer.ts`.
 */
export const useStorylineCanvasState = create<CanvasFields & CanvasActions>()((set, get) => ({
  ...NOTHING_OPEN,
  pageId: '',
  nodes: [],
  edges: [],
  movingNodeIds: new Set(),
  flow: null,
  renameFrameSignalById: {},
  importingOutline: false,

  onNodesChange: (changes) => set({ nodes: changes.applyTo(get().nodes) }),
  onEdgesChange: (changes) => set({ edges: changes.applyTo(get().edges) }),

  clearSelectionAndInspector: () =>
    set(({ nodes }) => ({
      inlineEditPlacementId: null,
      editingFrameId: null,
      editingEdgeId: null,
      selectedPlacementIds: [],
      contextTarget: null,
      nodes: withSelection(nodes, new Set()),
    })),

  showPage(pageId) {
    if (pageId !== get().pageId) set({ pageId, ...NOTHING_OPEN });
  },
}));

/** Selects exactly these nodes. The others stay the same objects, so that they are not drawn again. */
export const withSelection = (nodes: StoryNode[], selected: ReadonlySet<string>): StoryNode[] =>
  nodes.map((node) =>
    (node.selected ?? false) === selected.has(node.id) ? node : { ...node, selected: !node.selected },
  );

/** The page on the canvas, as the board store holds it at this moment. */
export function shownPage(): CanvasPage | undefined {
  const { pageId } = useStorylineCanvasState.getState();
  return useBoardStore.getState().board?.pages.find(({ id }) => id === pageId);
}

/** The same page, for components that show something of it. */
export function useShownPage(): CanvasPage | undefined {
  const pageId = useStorylineCanvasState((state) => state.pageId);
  return useBoardStore(({ board }) => board?.pages.find(({ id }) => id === pageId));
}

export const FIT_VIEW_OPTIONS = { padding: '10%' } as const;

/** Shows everything on the page. An empty one stays, as the kit would keep the wish and enlarge the first card. */
export function fitStoryView(): void {
  const { flow, nodes } = useStorylineCanvasState.getState();
  if (nodes.length > 0) void flow?.fitView({ ...FIT_VIEW_OPTIONS, duration: 240 });
}

/** Whether the window still shows the board of this book. To be asked again after each wait. */
export function isSameLoadedBookRoot(bookRoot: string): boolean {
  const { board, bookRoot: shown } = useBoardStore.getState();
  return board !== null && samePathHere(shown, bookRoot);
}
