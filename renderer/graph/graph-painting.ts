import type { EntityGraphLink, EntityGraphNode } from '#shared/records/book';

/** A note as the layout moves it. */
export interface GraphNode extends EntityGraphNode {
  /** What the search looks through, in small letters. */
  words: string;
  x?: number;
  y?: number;
  vx?: number;
  vy?: number;
}

/** The layout puts the notes themselves in the place of their ids. */
export type GraphLink = Omit<EntityGraphLink, 'source' | 'target'> & {
  source: string | GraphNode;
  target: string | GraphNode;
};

/** What the pointer and the search single out, and the colours of the theme. */
export interface GraphLook {
  palette: GraphPalette;
  hoveredId: string | null;
  /** The hovered note and those that it is linked to. */
  neighbors: ReadonlySet<string>;
  /** In small letters, without blanks around it. */
  query: string;
}

export type GraphPalette = ReturnType<typeof getThemePalette>;

export function getThemePalette() {
  const style = getComputedStyle(document.documentElement);
  const color = (name: string) => style.getPropertyValue(name).trim();
  return {
    bgCanvas: color('--bg-canvas'),
    bgSurface: color('--bg-surface'),
    textPrimary: color('--text-primary'),
    textSecondary: color('--text-secondary'),
    borderDefault: color('--border-default'),
    borderStrong: color('--border-strong'),
    dimLink: color('--graph-dim-link'),
    character: color('--entity-character'),
    setting: color('--entity-setting'),
    outline: color('--entity-outline'),
    font: color('--font-sans'),
  };
}

const getEndpointId = (end: string | GraphNode): string => (typeof end === 'string' ? end : end.id);

/** For each note those that it is linked to, in either direction. */
export function buildAdjacencyMap(links: readonly EntityGraphLink[]): Map<string, Set<string>> {
  const linked = new Map<string, Set<string>>();
  const add = (from: string, to: string) => linked.set(from, (linked.get(from) ?? new Set()).add(to));
  for (const { source, target } of links) {
    add(source, target);
    add(target, source);
  }
  return linked;
}

/** From here on further links make a note no larger. */
const MANY_LINKS = 8;

/** What the layout takes for the size of a note. */
export const nodeValue = ({ degree }: GraphNode): number => 2 + Math.min(MANY_LINKS, degree);
export const nodeRadius = (node: GraphNode): number => Math.sqrt(nodeValue(node)) * 3.4;

const touches = ({ source, target }: GraphLink, id: string): boolean =>
  getEndpointId(source) === id || getEndpointId(target) === id;

export function resolveLinkColor(link: GraphLink, { palette, hoveredId }: GraphLook): string {
  if (hoveredId === null) return palette.borderDefault;
  if (!touches(link, hoveredId)) return palette.dimLink;
  return link.origin === 'yaml_relation' ? palette.character : palette.setting;
}

export function resolveLinkWidth(link: GraphLink, { hoveredId }: GraphLook): number {
  if (hoveredId === null) return 1.3;
  return touches(link, hoveredId) ? 2.2 : 0.8;
}

/** The part of the graph that is on the screen. */
export interface Sight {
  left: number;
  top: number;
  right: number;
  bottom: number;
  /** Pixels of the screen for one of the graph. */
  scale: number;
  /** Hundreds of notes are in motion: they are drawn without names until they rest. */
  isRushed: boolean;
}

/** Smaller writing (px on the screen) is only noise, and in a large graph most of the work. */
const READABLE = 5;
/** How far a name may reach out from its note. */
const NAME_REACH = 120;

export function drawEntityNode(
  node: GraphNode,
  context: CanvasRenderingContext2D,
  { scale, isRushed, ...sight }: Sight,
  { palette, hoveredId, neighbors, query }: GraphLook,
): void {
  const { id, title, kind, words, x = 0, y = 0 } = node;
  if (x < sight.left - NAME_REACH || x > sight.right + NAME_REACH) return;
  if (y < sight.top - NAME_REACH || y > sight.bottom + NAME_REACH) return;
  const matches = words.includes(query);
  const isHovered = id === hoveredId;
  const isDimmed = !isHovered && (!matches || (hoveredId !== null && !neighbors.has(id)));
  const radius = nodeRadius(node);
  const disc = (size: number) => {
    context.beginPath();
    context.arc(x, y, size, 0, 2 * Math.PI);
  };

  context.fillStyle = kind === 'character' || kind === 'outline' ? palette[kind] : palette.setting;
  if (isHovered || (query && matches)) {
    context.globalAlpha = isDimmed ? 0.15 : 0.26;
    disc(radius + 3.5);
    context.fill();
  }
  context.globalAlpha = isDimmed ? 0.2 : 1;
  disc(radius);
  context.fill();
  context.strokeStyle = palette.bgSurface;
  context.lineWidth = 1.5 / Math.max(0.6, scale);
  context.stroke();

  const size = Math.max(9, Math.min(13, 12 / Math.sqrt(scale)));
  if (size * scale >= READABLE && !isRushed) {
    context.font = `500 ${size}px ${palette.font}`;
    context.textAlign = 'center';
    context.textBaseline = 'top';
    // An outline in the colour of the canvas sets the name off from the lines behind it.
    context.strokeStyle = palette.bgCanvas;
    context.lineWidth = 3 / scale;
    context.lineJoin = 'round';
    context.strokeText(title, x, y + radius + 3);
    context.fillStyle = palette.textPrimary;
    context.fillText(title, x, y + radius + 3);
  }
  context.globalAlpha = 1;
}

/** How far a line bends to its side, and where its head sits, both as a share of its length. */
const CURVATURE = 0.1;
const HEAD_AT = 0.86;
const HEAD_LENGTH = 4.5;

/** Draws a link as a bent line with a head that shows its direction. */
export function drawEntityLink(
  link: GraphLink,
  context: CanvasRenderingContext2D,
  { scale, isRushed, ...sight }: Sight,
  look: GraphLook,
): void {
  const { source, target } = link as { source: GraphNode; target: GraphNode };
  const [x1, y1, x2, y2] = [source.x ?? 0, source.y ?? 0, target.x ?? 0, target.y ?? 0];
  if (Math.max(x1, x2) < sight.left || Math.min(x1, x2) > sight.right) return;
  if (Math.max(y1, y2) < sight.top || Math.min(y1, y2) > sight.bottom) return;
  const bendX = (x1 + x2) / 2 + (y2 - y1) * CURVATURE;
  const bendY = (y1 + y2) / 2 - (x2 - x1) * CURVATURE;
  context.strokeStyle = resolveLinkColor(link, look);
  const width = resolveLinkWidth(link, look);
  context.lineWidth = (isRushed ? Math.min(1, width) : width) / scale;
  context.beginPath();
  context.moveTo(x1, y1);
  context.quadraticCurveTo(bendX, bendY, x2, y2);
  context.stroke();

  const length = Math.hypot(x2 - x1, y2 - y1);
  const between = length - nodeRadius(source) - nodeRadius(target) - HEAD_LENGTH;
  if (isRushed || between <= 0 || HEAD_LENGTH * scale < 2) return;
  const at = (share: number) => {
    const rest = 1 - share;
    return {
      x: rest * rest * x1 + 2 * rest * share * bendX + share * share * x2,
      y: rest * rest * y1 + 2 * rest * share * bendY + share * share * y2,
    };
  };
  const headAt = nodeRadius(source) + HEAD_LENGTH + between * HEAD_AT;
  const tip = at(headAt / length);
  const tail = at((headAt - HEAD_LENGTH) / length);
  const [sideX, sideY] = [(tip.y - tail.y) * 0.4, (tail.x - tip.x) * 0.4];
  context.fillStyle = look.hoveredId === null ? look.palette.borderStrong : context.strokeStyle;
  context.beginPath();
  context.moveTo(tip.x, tip.y);
  context.lineTo(tail.x + sideX, tail.y + sideY);
  context.lineTo(tail.x - sideX, tail.y - sideY);
  context.fill();
}

export function drawEntityLinkLabel(
  link: GraphLink,
  context: CanvasRenderingContext2D,
  { scale, isRushed, ...sight }: Sight,
  { palette, hoveredId }: GraphLook,
): void {
  const { label, source, target } = link;
  if (!label || isRushed || scale < 0.55 || typeof source === 'string' || typeof target === 'string') return;
  if (hoveredId !== null && !touches(link, hoveredId)) return;
  const x = ((source.x ?? 0) + (target.x ?? 0)) / 2;
  const y = ((source.y ?? 0) + (target.y ?? 0)) / 2;
  if (x < sight.left || x > sight.right || y < sight.top || y > sight.bottom) return;
  const size = Math.max(8, Math.min(11, 10 / Math.sqrt(scale)));
  context.font = `500 ${size}px ${palette.font}`;
  const width = context.measureText(label).width + 8;
  const height = size + 4;
  context.globalAlpha = 0.88;
  context.fillStyle = palette.bgSurface;
  context.fillRect(x - width / 2, y - height / 2, width, height);
  context.globalAlpha = 1;
  context.fillStyle = palette.textSecondary;
  context.textAlign = 'center';
  context.textBaseline = 'middle';
  context.fillText(label, x, y);
}
