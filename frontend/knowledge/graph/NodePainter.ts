import type { GraphNode } from "./graphModel.ts";
import type { GraphPalette } from "./palette.ts";

/** How many pages have a label from each zoom level on. Those with the most links come first. */
const LABEL_BUDGETS = [
  { scale: 3.4, labels: Number.POSITIVE_INFINITY },
  { scale: 2.4, labels: 24 },
  { scale: 1.5, labels: 10 },
  { scale: 0.85, labels: 5 },
];

interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

function visibleBudget(scale: number): number {
  return LABEL_BUDGETS.find((step) => scale >= step.scale)?.labels ?? 0;
}

function shortened(title: string, isHovered: boolean): string {
  const characters = [...title.trim()];
  const most = isHovered ? 28 : 14;
  return characters.length > most ? `${characters.slice(0, most).join("")}…` : characters.join("");
}

function overlaps(box: Box, placed: readonly Box[], gap: number): boolean {
  return placed.some(
    ({ left, top, right, bottom }) =>
      box.left - gap <= right &&
      box.right + gap >= left &&
      box.top - gap <= bottom &&
      box.bottom + gap >= top,
  );
}

/** Paints the pages of the graph as dots, and leaves out labels that would overlap. */
export class NodePainter {
  palette: GraphPalette;
  /** The page under the pointer. Only this page and those linked with it keep their full colour. */
  hovered: GraphNode | null = null;
  #placedLabels: Box[] = [];
  #view: Box | undefined;

  constructor(palette: GraphPalette) {
    this.palette = palette;
  }

  /** `view` is the part of the graph that can be seen. */
  beginFrame(view?: Box): void {
    this.#placedLabels = [];
    this.#view = view;
  }

  paint(node: GraphNode, context: CanvasRenderingContext2D, zoom: number): void {
    const { x = Number.NaN, y = Number.NaN, radius, colour } = node;
    if (!Number.isFinite(x + y)) return;
    const scale = Math.max(Number.isFinite(zoom) ? zoom : 1, 0.1);
    // Pages outside of the view are skipped. At a high zoom every page has a label, and it would take too long to
    // measure thousands that nobody sees.
    const dot = { left: x, right: x, top: y, bottom: y };
    if (this.#view && !overlaps(dot, [this.#view], radius + 200 / scale)) return;

    const { hovered } = this;
    const isHovered = node === hovered;
    const circle = (size: number) => {
      context.beginPath();
      context.arc(x, y, size, 0, 2 * Math.PI);
    };
    context.globalAlpha = hovered ? (hovered.neighbourhood.has(node.id) ? 1 : 0.15) : 0.85;
    context.fillStyle = colour;
    circle(radius);
    context.fill();
    if (isHovered) {
      context.globalAlpha = 0.55;
      context.strokeStyle = colour;
      context.lineWidth = 1 / scale;
      circle(radius + 3.5 / scale);
      context.stroke();
    }
    context.globalAlpha = 1;
    if (hovered ? isHovered : node.labelRank < visibleBudget(scale)) {
      this.#paintLabel(
        context,
        shortened(node.label, isHovered),
        x,
        y + radius + 3 / scale,
        scale,
        isHovered,
      );
    }
  }

  /** The canvas is scaled to the units of the graph, so sizes in screen pixels are divided by `scale`. */
  #paintLabel(
    context: CanvasRenderingContext2D,
    text: string,
    x: number,
    top: number,
    scale: number,
    isHovered: boolean,
  ): void {
    const size = (isHovered ? 12 : 10.5) / scale;
    context.font = `${isHovered ? 600 : 400} ${size}px Inter, "Microsoft YaHei", sans-serif`;
    const halfWidth = context.measureText(text).width / 2 + 2 / scale;
    const box = { left: x - halfWidth, right: x + halfWidth, top, bottom: top + 1.35 * size };
    if (!isHovered && overlaps(box, this.#placedLabels, 3 / scale)) return;
    this.#placedLabels.push(box);
    context.save();
    context.textAlign = "center";
    context.textBaseline = "top";
    context.lineJoin = "round";
    context.lineWidth = 3 / scale;
    context.strokeStyle = this.palette.labelHalo;
    context.strokeText(text, x, top);
    context.fillStyle = isHovered ? this.palette.hoveredLabel : this.palette.label;
    context.fillText(text, x, top);
    context.restore();
  }
}
