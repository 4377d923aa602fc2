import ForceGraph from 'force-graph';
import type { EntityGraph } from '#shared/records/book';
import { fitGraphViewport, MAX_GRAPH_ZOOM } from './graph-fit';
import {
  buildAdjacencyMap,
  drawEntityLink,
  drawEntityLinkLabel,
  drawEntityNode,
  type GraphLink,
  type GraphLook,
  type GraphNode,
  getThemePalette,
  nodeValue,
  type Sight,
} from './graph-painting';

interface GraphListeners {
  onHover: (node: GraphNode | null) => void;
  onClick: (node: GraphNode) => void;
  /** Called whenever the graph comes into sight or goes out of it. Out of sight it rests. */
  onShown: (isShown: boolean) => void;
}

/** So many notes and links cannot be drawn with all their names sixty times a second. */
const MANY = 400;
const RESTS_AFTER_MS = 300;
/** The kit needs up to 800 ms to know where its notes are, and only then what is under a pointer that does not move. */
const SLEEPS_AFTER_MS = 1000;

/** How strongly the middle pulls a note, for each unit that it is away. */
const PULL = 0.05;

/** How soon a new graph is fitted, while its notes still move. They are fitted again when they rest. */
const FIRST_FIT_MS = 280;

/** The graph on its canvas, which fills `host`. It follows the pointer by itself. */
export class EntityGraphView {
  readonly #kit: ForceGraph<GraphNode, GraphLink>;
  readonly #listening = new AbortController();
  readonly #resizing = new ResizeObserver(() => this.#measure());
  #nodes: GraphNode[] = [];
  #links: GraphLink[] = [];
  #sight: Sight = { left: 0, top: 0, right: 0, bottom: 0, scale: 1, isRushed: false };
  #moving: ReturnType<typeof setTimeout> | undefined;
  #isShown = false;
  /** Runs as long as the kit is awake. */
  #awake: ReturnType<typeof setTimeout> | undefined;
  #linked = new Map<string, Set<string>>();
  #look: GraphLook = { palette: getThemePalette(), hoveredId: null, neighbors: new Set(), query: '' };
  #isFitDue = false;
  #firstFit: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly host: HTMLElement,
    private readonly listeners: GraphListeners,
  ) {
    this.#kit = new ForceGraph<GraphNode, GraphLink>(host)
      .minZoom(0.25)
      .maxZoom(MAX_GRAPH_ZOOM)
      .nodeVal(nodeValue)
      .nodeRelSize(6)
      .onRenderFramePre((_, scale) => this.#lookAt(scale))
      .nodeCanvasObject((node, context) => drawEntityNode(node, context, this.#sight, this.#look))
      // The kit would draw all lines as one path, which takes several times as long. So it is shown a single one,
      // in whose place they are all drawn.
      .linkVisibility((link) => link === this.#links[0])
      .linkCanvasObject((_, context) => this.#drawLinks(context))
      .linkPointerAreaPaint(() => {})
      .d3AlphaDecay(0.03)
      .d3VelocityDecay(0.32)
      .cooldownTicks(140)
      .cooldownTime(Number.POSITIVE_INFINITY)
      .onEngineTick(() => this.#moved())
      .onEngineStop(() => this.#settled())
      .onZoom(() => this.#moved())
      .onNodeHover((node) => this.#hover(node))
      .onNodeClick((node) => this.listeners.onClick(node));
    this.#kit.d3Force('charge')?.strength(-160);
    this.#kit.d3Force('link')?.distance(70);
    this.#kit.d3Force('middle', (alpha) => this.#pullTogether(alpha));
    this.#resizing.observe(host);
    document.addEventListener('visibilitychange', () => this.#measure(), this.#listening);
    // A finger leaves as soon as it has tapped a note, and the kit looks only in the next frame which one that was.
    host.addEventListener('pointerleave', () => requestAnimationFrame(() => this.#leave()), this.#listening);
    // A dragged note follows the pointer out of the graph.
    for (const type of ['pointermove', 'pointerup']) {
      document.addEventListener(type, () => this.#wake(), this.#listening);
    }
    this.#measure();
    this.followTheme();
  }

  /** Shows another graph, or the same one after a change: what was there already stays about where it is. */
  show({ nodes, links }: EntityGraph): void {
    const before = new Map(this.#nodes.map(({ id, x, y }) => [id, { x, y }]));
    this.#nodes = nodes.map((node) => ({
      ...node,
      words: [node.title, ...node.aliases, node.summary].join('\n').toLowerCase(),
      ...before.get(node.id),
    }));
    this.#linked = buildAdjacencyMap(links);
    this.#isFitDue = nodes.length > 0;
    this.#hover(null);
    this.#links = links.map((link) => ({ ...link }));
    this.#kit.graphData({ nodes: this.#nodes, links: this.#links });
    clearTimeout(this.#firstFit);
    this.#firstFit = setTimeout(() => this.fit(), FIRST_FIT_MS);
  }

  /** Notes without links would push each other so far apart that no name can be read. */
  #pullTogether(alpha: number): void {
    for (const node of this.#nodes) {
      node.vx = (node.vx ?? 0) - (node.x ?? 0) * PULL * alpha;
      node.vy = (node.vy ?? 0) - (node.y ?? 0) * PULL * alpha;
    }
  }

  search(text: string): void {
    this.#look = { ...this.#look, query: text.trim().toLowerCase() };
    this.#redraw();
  }

  /** Opens the note that the search names, or else the first that it finds. */
  openFound(): void {
    const { query } = this.#look;
    const found = query ? this.#nodes.filter(({ words }) => words.includes(query)) : [];
    const node = found.find(({ title }) => title.toLowerCase() === query) ?? found[0];
    if (node) this.listeners.onClick(node);
  }

  followTheme(): void {
    this.#look = { ...this.#look, palette: getThemePalette() };
    this.#kit.backgroundColor(this.#look.palette.bgCanvas);
    this.#redraw();
  }

  fit(): void {
    this.#wake();
    fitGraphViewport(this.#kit, this.#nodes, this.host.getBoundingClientRect());
  }

  dispose(): void {
    clearTimeout(this.#firstFit);
    clearTimeout(this.#moving);
    clearTimeout(this.#awake);
    this.#listening.abort();
    this.#resizing.disconnect();
    this.#kit._destructor();
    this.host.replaceChildren();
  }

  #measure(): void {
    const { width, height } = this.host.getBoundingClientRect();
    this.#isShown = width > 0 && height > 0 && !document.hidden;
    if (width > 0 && height > 0) this.#kit.width(Math.floor(width)).height(Math.floor(height));
    if (this.#isShown) this.#wake();
    else this.#sleep();
    if (!this.#isShown) this.#leave();
    this.listeners.onShown(this.#isShown);
  }

  /** The kit looks in every frame whether there is something to draw. It is let do so only while something happens. */
  #wake(): void {
    if (!this.#isShown) return;
    const isAsleep = this.#awake === undefined;
    clearTimeout(this.#awake);
    this.#awake = setTimeout(() => this.#sleep(), SLEEPS_AFTER_MS);
    // It draws at once, which may end here again.
    if (isAsleep) this.#kit.resumeAnimation();
  }

  #sleep(): void {
    clearTimeout(this.#awake);
    this.#awake = undefined;
    this.#kit.pauseAnimation();
  }

  /** The kit would go on describing the note that was last under the pointer. */
  #leave(): void {
    const outside = new PointerEvent('pointermove', { clientX: -1e6, clientY: -1e6, bubbles: true });
    this.host.querySelector('canvas')?.dispatchEvent(outside);
  }

  #moved(): void {
    this.#wake();
    clearTimeout(this.#moving);
    this.#moving = setTimeout(() => {
      this.#moving = undefined;
      this.#redraw();
    }, RESTS_AFTER_MS);
  }

  #lookAt(scale: number): void {
    const { x: left, y: top } = this.#kit.screen2GraphCoords(0, 0);
    const { x: right, y: bottom } = this.#kit.screen2GraphCoords(this.#kit.width(), this.#kit.height());
    const isRushed = this.#moving !== undefined && this.#nodes.length + this.#links.length > MANY;
    this.#sight = { left, top, right, bottom, scale, isRushed };
  }

  #drawLinks(context: CanvasRenderingContext2D): void {
    // Thousands of lines over each other would be one dark spot.
    if (this.#look.hoveredId === null) context.globalAlpha = Math.max(0.2, Math.min(1, MANY / this.#links.length));
    for (const link of this.#links) drawEntityLink(link, context, this.#sight, this.#look);
    context.globalAlpha = 1;
    for (const link of this.#links) drawEntityLinkLabel(link, context, this.#sight, this.#look);
  }

  #settled(): void {
    if (!this.#isFitDue) return;
    this.#isFitDue = false;
    this.fit();
  }

  #hover(node: GraphNode | null): void {
    const hoveredId = node?.id ?? null;
    const neighbors = new Set(node && [node.id, ...(this.#linked.get(node.id) ?? [])]);
    this.#look = { ...this.#look, hoveredId, neighbors };
    this.host.style.cursor = node ? 'pointer' : 'grab';
    this.listeners.onHover(node);
    this.#redraw();
  }

  /** The kit draws again when it is given something to draw with, even if that is the same. */
  #redraw(): void {
    this.#wake();
    this.#kit.nodeCanvasObject(this.#kit.nodeCanvasObject());
  }
}
