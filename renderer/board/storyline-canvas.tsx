/*
 * Shows a page as a React Flow canvas and passes gestures on to handlers kept elsewhere. Data runs
 * one way: useProjection builds a graph from the page and the stores and merges it into the shared
 * canvas state, from which Canvas reads its nodes and edges. Drags, clicks and keys go to the
 * imported handlers, and what they change in the page or the stores comes back through the same
 * projection. The canvas state is a single store, so useOnCanvas announces the page on arrival and
 * empties the state on leaving.
 */
import '@xyflow/react/dist/base.css';
import './storyline-canvas.css';
import {
  Background,
  BackgroundVariant,
  ConnectionMode,
  MiniMap,
  ReactFlow,
  ReactFlowProvider,
  SelectionMode,
  useReactFlow,
  useViewportStore,
  type ViewportStore,
} from '@xyflow/react';
import { useLayoutEffect, useMemo, useState } from 'react';
import { CornersOut } from '#icon/CornersOut';
import { Minus } from '#icon/Minus';
import { Plus } from '#icon/Plus';
import type { CanvasPage } from '#shared/records/board';
import { collectBookMdChoices } from '../cards/linked-documents';
import { IconButton } from '../controls/icon-button';
import { isBoardWindow, useBoardStore } from '../state/board-store';
import { useCardStore } from '../state/card-store';
import { usePanelStore } from '../state/panel-store';
import { useSettingsStore } from '../state/settings-store';
import { toBookRelPath } from '../state/workspace-path';
import { activeBook, useWorkspaceStore } from '../state/workspace-store';
import {
  closeContextMenu,
  handleFlowEdgeClick,
  handleFlowNodeClick,
  handleFlowPaneClick,
  handleFlowSelectionChange,
  handleNodeContextMenu,
  handlePaneContextMenu,
  handlePaneTap,
  handleSelectionContextMenu,
} from './canvas-events';
import { deselectByKey, openByKey } from './canvas-keys';
import { FIT_VIEW_OPTIONS, fitStoryView, type StoryNode, useStorylineCanvasState } from './canvas-state';
import { StoryCanvasToolbar } from './canvas-toolbar';
import { handleDragOver, handleDrop, handlePaneDoubleClick, handlePaste } from './canvas-transfer';
import { buildStoryFlowGraph, mergeSyncedStoryFlowEdges, mergeSyncedStoryFlowNodes } from './flow-graph';
import { useFocusRequests } from './focus-requests';
import { handleNodeDrag, handleNodeDragStart, handleNodeDragStop } from './frame-drag';
import { handleConnect, handleConnectEnd } from './frame-edge-actions';
import { StoryFrameNode } from './frame-node';
import { StorylineCanvasOverlays } from './inspector/overlays';
import { beginKeyMove, endKeyMove, followKeyMove } from './key-moves';
import { StickyStoryCardNode } from './sticky-card-node';

/** One page of the board, to work on. */
export function StorylineCanvas({ page }: { page: CanvasPage }) {
  // Must stay ahead of useProjection: layout effects run in the order of their hooks, so the page
  // is announced before its nodes are merged in.
  useOnCanvas(page.id);
  useProjection(page);
  useFocusRequests(page);
  // On an empty page the view would otherwise jump to the first card, which is being written by then.
  const [hadItems] = useState(page.placements.length + page.frames.length > 0);
  return (
    <div data-focus-place className="story-canvas" tabIndex={-1} onPaste={handlePaste}>
      <StoryCanvasToolbar page={page} />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the toolbar does the same for the keyboard. */}
      <div
        className="canvas"
        onClick={handlePaneTap}
        onDoubleClick={handlePaneDoubleClick}
        // Each card that the pointer enters must accept the drag anew. Otherwise a quick drop is lost.
        onDragEnter={handleDragOver}
        onDragOver={handleDragOver}
        onDrop={handleDrop}
        onKeyDownCapture={(event) => {
          // The capture phase comes before the focused node gets the key, so the move is begun
          // before React Flow shifts anything.
          beginKeyMove(event);
          deselectByKey(event);
        }}
        onKeyDown={(event) => {
          // Runs on the way back up, after the node has handled the key.
          followKeyMove(event);
          openByKey(event);
        }}
      >
        <ReactFlowProvider>
          <Canvas fits={hadItems} />
        </ReactFlowProvider>
        <StorylineCanvasOverlays />
      </div>
    </div>
  );
}

function useOnCanvas(pageId: string): void {
  // Read without subscribing, since only the action is needed and not the state around it.
  const { showPage } = useStorylineCanvasState.getState();
  useLayoutEffect(() => {
    showPage(pageId);
    // As the cleanup, this ends a pending move by keys before the next page is shown, and also on
    // unmount.
    return endKeyMove;
  }, [showPage, pageId]);
  // Kept apart from the effect above because it does not depend on the page id, so its cleanup
  // waits for the unmount. Joined together, each change of page would also throw away `flow`,
  // which onInit hands over only once for a mounted canvas.
  useLayoutEffect(
    () => () => {
      showPage('');
      useStorylineCanvasState.setState({ flow: null, nodes: [], edges: [] });
    },
    [showPage],
  );
}

/** Lets the canvas show the page whenever it changes, here or in another window. */
function useProjection(page: CanvasPage): void {
  const snapshot = useWorkspaceStore((state) => state.snapshot);
  const book = useWorkspaceStore(activeBook);
  const activeRelPath = useWorkspaceStore((state) => state.activeRelPath);
  const cards = useCardStore((state) => state.cards);
  const summariesByRelPath = useBoardStore((state) => state.summariesByRelPath);
  const inlineEditPlacementId = useStorylineCanvasState((state) => state.inlineEditPlacementId);
  const editingEdgeId = useStorylineCanvasState((state) => state.editingEdgeId);

  // Looked up once per placement, so a map saves searching the whole list for each card on the
  // page.
  const cardsById = useMemo(() => new Map(cards.map((card) => [card.id, card])), [cards]);
  const documents = useMemo(
    () => new Set(collectBookMdChoices(snapshot, book).map(({ bookRelPath }) => bookRelPath)),
    [snapshot, book],
  );
  const activeDocument = activeRelPath && toBookRelPath(book, snapshot?.mode, activeRelPath);
  // Selection and positions during a drag are not among the inputs, so moving a card does not
  // build the graph again. The two editing ids are, because starting or ending an edit changes
  // what a node or line shows.
  const graph = useMemo(
    () =>
      buildStoryFlowGraph(page, {
        cardsById,
        documents,
        activeDocument,
        summariesByRelPath,
        inlineEditPlacementId,
        editingEdgeId,
      }),
    [page, cardsById, documents, activeDocument, summariesByRelPath, inlineEditPlacementId, editingEdgeId],
  );
  // Merged into the current nodes and not put in their place, since those also carry what only the
  // canvas knows, such as the selection. `movingNodeIds` is passed along because a change from
  // another window can arrive in the middle of a drag. A layout effect stores the result before
  // the browser paints.
  useLayoutEffect(
    () =>
      useStorylineCanvasState.setState(({ nodes, edges, movingNodeIds }) => ({
        nodes: mergeSyncedStoryFlowNodes(nodes, graph.nodes, movingNodeIds),
        edges: mergeSyncedStoryFlowEdges(edges, graph.edges),
      })),
    [graph],
  );
}

/**
 * This and the constants below stand outside the component to keep their identity. React Flow
 * takes a new `nodeTypes` object for new node types and would mount the nodes again. The keys are
 * the `type` of the nodes, which colorOnMap checks too.
 */
const NODE_TYPES = { stickyCard: StickyStoryCardNode, storyFrame: StoryFrameNode };
/** Only the middle button; the left one selects. */
const PAN_ON_DRAG = [1];
const MINIMAP_STYLE = { width: 132, height: 88 };
const NO_ATTRIBUTION = { hideAttribution: true };
/**
 * Fills the announcement after a move by keys: "up" is read out as 已向上移动.
 */
const DIRECTIONS: Record<string, string> = { up: '上', right: '右', down: '下', left: '左' };
const ARIA_LABELS = {
  'node.a11yDescription.default': '按回车键选中，选中后用方向键移动，按 Esc 键取消选中，按菜单键查看更多操作。',
  'node.a11yDescription.ariaLiveMessage': ({ direction }: { direction: string }) => `已向${DIRECTIONS[direction]}移动`,
  'edge.a11yDescription.default': '按回车键编辑连线。',
  'minimap.ariaLabel': '画布缩略图',
};

const startDrag = (_: unknown, node: StoryNode, nodes: StoryNode[]) => {
  closeContextMenu();
  // A move by keys that still waits for its end would otherwise end this one.
  endKeyMove();
  handleNodeDragStart(draggedNodes(node, nodes));
};
const drag = (_: unknown, node: StoryNode, nodes: StoryNode[]) => handleNodeDrag(draggedNodes(node, nodes));
const stopDrag = (_: unknown, node: StoryNode, nodes: StoryNode[]) => handleNodeDragStop(draggedNodes(node, nodes));
/**
 * Falls back to the node under the pointer when the list is empty, so the drag handlers get at
 * least one node.
 */
const draggedNodes = (node: StoryNode, nodes: StoryNode[]) => (nodes.length > 0 ? nodes : [node]);

/**
 * Has to be rendered inside ReactFlowProvider, as the viewport store here and useReactFlow in
 * Controls depend on it. `fits` matters only when the canvas first opens.
 */
function Canvas({ fits }: { fits: boolean }) {
  const nodes = useStorylineCanvasState((state) => state.nodes);
  const edges = useStorylineCanvasState((state) => state.edges);
  const { onNodesChange, onEdgesChange } = useStorylineCanvasState.getState();
  const isDark = useSettingsStore((state) => state.theme === 'dark');
  const isMaximized = usePanelStore((state) => state.bottomDrawerMaximized);
  // The hook has to stand on the left. Behind `isMaximized ||` it would be skipped while the
  // drawer is maximized, and React needs the same hooks on every render.
  const hasMiniMap = useBoardStore(isBoardWindow) || isMaximized;
  // Yields a boolean, so panning and zooming draw the canvas again only when the zoom crosses
  // 0.52. At 0.5 the class is `is-far`, at 0.6 it is not.
  const showsBody = useViewportStore(selectShowBody);
  // Some defaults are off because the app handles the gesture itself: a double click belongs to
  // handlePaneDoubleClick. With no delete key, React Flow cannot take nodes out of the canvas
  // while the page still holds them.
  return (
    <ReactFlow
      className={showsBody ? '' : 'is-far'}
      aria-label="故事线画布"
      ariaLabelConfig={ARIA_LABELS}
      forceColorMode={isDark ? 'dark' : 'light'}
      nodes={nodes}
      edges={edges}
      nodeTypes={NODE_TYPES}
      elevateNodesOnSelect={false}
      elevateEdgesOnSelect={false}
      connectionMode={ConnectionMode.Loose}
      panOnDrag={PAN_ON_DRAG}
      selectionOnDrag
      selectionMode={SelectionMode.Partial}
      zoomOnDoubleClick={false}
      deleteKeyCode={null}
      minZoom={0.2}
      maxZoom={2}
      fitView={fits}
      fitViewOptions={FIT_VIEW_OPTIONS}
      proOptions={NO_ATTRIBUTION}
      onInit={takeFlow}
      onNodesChange={onNodesChange}
      onEdgesChange={onEdgesChange}
      onNodeDragStart={startDrag}
      onNodeDrag={drag}
      onNodeDragStop={stopDrag}
      onMoveStart={closeContextMenu}
      onConnect={handleConnect}
      onConnectEnd={handleConnectEnd}
      onSelectionChange={handleFlowSelectionChange}
      onNodeClick={handleFlowNodeClick}
      onEdgeClick={handleFlowEdgeClick}
      onPaneClick={handleFlowPaneClick}
      onPaneContextMenu={handlePaneContextMenu}
      onNodeContextMenu={handleNodeContextMenu}
      onSelectionContextMenu={handleSelectionContextMenu}
    >
      <ArrowHead />
      <Background variant={BackgroundVariant.Dots} gap={18} size={1.1} />
      <Controls />
      {hasMiniMap && (
        <MiniMap
          className="minimap"
          zoomable
          pannable
          nodeColor={colorOnMap}
          nodeBorderRadius={8}
          style={MINIMAP_STYLE}
        />
      )}
    </ReactFlow>
  );
}

/** From further away only the titles can be read. */
const selectShowBody = ({ transform }: ViewportStore) => transform[2] >= 0.52;

/**
 * Puts the instance where code outside the provider can reach it, such as the toolbar and the
 * overlays. useOnCanvas sets it back to null.
 */
const takeFlow = (flow: ReturnType<typeof useReactFlow<StoryNode>>) => useStorylineCanvasState.setState({ flow });

/**
 * Frames are left clear so that they do not cover their cards on the map. A missing card is gray,
 * as on the canvas itself.
 */
const colorOnMap = ({ type, data }: StoryNode) =>
  type === 'storyFrame' ? 'transparent' : `var(--note-${('card' in data && data.card?.color) || 'gray'})`;

/** The end of every line. */
const ArrowHead = () => (
  <svg className="story-arrow" aria-hidden="true">
    <marker
      id="story-arrow"
      viewBox="-8 -5 9 10"
      markerWidth="9"
      markerHeight="10"
      markerUnits="userSpaceOnUse"
      orient="auto"
    >
      <path d="M-7 -4 0 0 -7 4Z" />
    </marker>
  </svg>
);

function Controls() {
  // Works on the nearest provider, so these buttons must stay a child of ReactFlow.
  const { zoomIn, zoomOut } = useReactFlow();
  return (
    <div className="canvas-controls">
      <IconButton icon={Plus} title="放大" data-repeats onClick={() => void zoomIn()} />
      <IconButton icon={Minus} title="缩小" data-repeats onClick={() => void zoomOut()} />
      <IconButton icon={CornersOut} title="适应视图" onClick={fitStoryView} />
    </div>
  );
}
