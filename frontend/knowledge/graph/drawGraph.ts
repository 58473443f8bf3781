import ForceGraph from "force-graph";
import type { GraphLink, GraphModel, GraphNode } from "./graphModel.ts";
import { NodePainter } from "./NodePainter.ts";
import { readPalette } from "./palette.ts";

const LAYOUT_TICKS = 120;
const MOVE_MS = 600;
const FIT_PADDING = 64;
/** Without a pull to the middle, pages that have no links drift away from the rest. */
const GRAVITY = 0.06;

export interface DrawnGraph {
  hideCategories(hidden: ReadonlySet<string>): void;
  destroy(): void;
}

/** Draws the graph on a canvas that fills the element, and follows changes of its size and of the theme. */
export function drawGraph(
  element: HTMLElement,
  { nodes, links }: GraphModel,
  onOpen: (path: string) => void,
): DrawnGraph {
  const painter = new NodePainter(readPalette());
  const isStill = matchMedia("(prefers-reduced-motion: reduce)").matches;
  const moveMs = isStill ? 0 : MOVE_MS;
  /** The page that the user has dragged last. Once the layout has settled, the view is centred on it. */
  let focused: GraphNode | undefined;
  let isMovedByUser = false;

  const graph = new ForceGraph<GraphNode, GraphLink>(element);
  const takeSize = () => graph.width(element.clientWidth).height(element.clientHeight);
  const linkColour = ({ source, target }: GraphLink) => {
    const { hovered, palette } = painter;
    if (!hovered) return palette.link;
    return source === hovered || target === hovered ? palette.focusedLink : palette.dimmedLink;
  };
  // Once the graph has settled, it draws no further frames until one of its settings changes. Setting the link colour
  // again makes it draw.
  const redraw = () => graph.linkColor(linkColour);

  takeSize()
    .minZoom(0.1)
    .maxZoom(5)
    // No tooltips: the library would draw them as HTML, and a page's title may contain foreign markup.
    .nodeLabel(() => "")
    .nodeRelSize(1)
    .nodeVal(({ radius }) => (radius + 1) ** 2)
    .nodeCanvasObject((node, context, scale) => painter.paint(node, context, scale))
    .linkColor(linkColour)
    .linkPointerAreaPaint(() => {})
    .warmupTicks(isStill ? LAYOUT_TICKS : 0)
    .cooldownTicks(isStill ? 0 : LAYOUT_TICKS)
    .d3AlphaDecay(0.04)
    .d3Force("gravity", (alpha) => {
      for (const node of nodes) {
        node.vx = (node.vx ?? 0) - (node.x ?? 0) * GRAVITY * alpha;
        node.vy = (node.vy ?? 0) - (node.y ?? 0) * GRAVITY * alpha;
      }
    })
    .onRenderFramePre(() => {
      const from = graph.screen2GraphCoords(0, 0);
      const to = graph.screen2GraphCoords(graph.width(), graph.height());
      painter.beginFrame({ left: from.x, top: from.y, right: to.x, bottom: to.y });
    })
    .onNodeHover((node) => {
      painter.hovered = node;
      redraw();
    })
    .onNodeClick(({ id }) => onOpen(id))
    .onNodeDrag((node) => {
      focused = node;
    })
    .onEngineStop(() => {
      if (focused)
        graph.centerAt(focused.x, focused.y, moveMs).zoom(Math.min(Math.max(graph.zoom(), 2.4), 5), moveMs);
      // A large graph takes seconds to settle. If the user has zoomed or moved it meanwhile, the view stays as it is.
      else if (!isMovedByUser) graph.zoomToFit(moveMs, FIT_PADDING);
    })
    .graphData({ nodes, links });

  const listening = new AbortController();
  for (const type of ["wheel", "pointerdown"]) {
    const noteMove = () => {
      isMovedByUser = true;
    };
    element.addEventListener(type, noteMove, { capture: true, passive: true, signal: listening.signal });
  }
  const sizeWatch = new ResizeObserver(takeSize);
  sizeWatch.observe(element);
  const themeWatch = new MutationObserver(() => {
    painter.palette = readPalette();
    redraw();
  });
  themeWatch.observe(document.documentElement, { attributeFilter: ["class"] });

  return {
    hideCategories(hidden) {
      const isShown = ({ category }: GraphNode) => !hidden.has(category);
      graph
        .nodeVisibility(isShown)
        .linkVisibility(({ source, target }) => isShown(source) && isShown(target));
    },
    destroy() {
      listening.abort();
      sizeWatch.disconnect();
      themeWatch.disconnect();
      graph._destructor();
    },
  };
}
