import { type GraphNode, nodeRadius } from './graph-painting';

export const MAX_GRAPH_ZOOM = 2.2;
const SINGLE_NODE_ZOOM = 1.35;
const FEW_NODES_MAX_ZOOM = 1.65;
const MIN_FEW_NODES_ZOOM = 0.45;

/** What a fit asks of the graph's view. Times are in ms. */
export interface FittedView {
  centerAt(x: number, y: number, duration: number): unknown;
  zoom(scale: number, duration: number): unknown;
  zoomToFit(duration: number, margin: number): unknown;
}

/** Brings all notes into view. A few of them are shown with their whole names, and not too large. */
export function fitGraphViewport(
  view: FittedView,
  nodes: readonly GraphNode[],
  { width, height }: { width: number; height: number },
): void {
  if (nodes.length === 0) return;
  if (nodes.length > 3) return void view.zoomToFit(320, 56);
  const show = (x: number, y: number, spanX: number, spanY: number, most: number) => {
    view.centerAt(x, y, 280);
    const scale = Math.min((width || 640) / spanX, (height || 420) / spanY);
    view.zoom(Math.min(most, Math.max(MIN_FEW_NODES_ZOOM, scale)), 280);
  };
  if (nodes.length === 1) {
    const [{ x = 0, y = 0, title }] = nodes as [GraphNode];
    show(x, y + 10, Math.max(140, 2 * estimateNodeLabelHalfWidth(title) + 64), 140, SINGLE_NODE_ZOOM);
    return;
  }
  const boxes = nodes.map((node) => {
    const { x = 0, y = 0, title } = node;
    const radius = nodeRadius(node);
    const half = Math.max(radius + 8, estimateNodeLabelHalfWidth(title));
    return { left: x - half, right: x + half, top: y - radius - 8, bottom: y + radius + 24 };
  });
  const left = Math.min(...boxes.map((box) => box.left));
  const right = Math.max(...boxes.map((box) => box.right));
  const top = Math.min(...boxes.map((box) => box.top));
  const bottom = Math.max(...boxes.map((box) => box.bottom));
  const spans = [Math.max(120, right - left + 64), Math.max(100, bottom - top + 64)] as const;
  show((left + right) / 2, (top + bottom) / 2, ...spans, FEW_NODES_MAX_ZOOM);
}

let measuring: CanvasRenderingContext2D | null | undefined;

function estimateNodeLabelHalfWidth(title: string): number {
  if (!title) return 36;
  if (measuring === undefined) {
    measuring = document.createElement('canvas').getContext('2d');
    if (measuring) measuring.font = '500 12px sans-serif';
  }
  const half = measuring ? measuring.measureText(title).width / 2 : title.length * 6.5;
  return Math.max(36, half + 12);
}
