import type { Pane, Rect } from "../layout/SheetLayout.ts";
import { dpr, thinLineWidth, toDevice } from "../paint/pixels.ts";

/** If the edge of a frame lies this many pixels outside its pane, it cannot be seen. */
const OUT_OF_VIEW = 20;

/** Cuts an element that covers the whole view down to one pane and the grid lines before it. */
export function clipToPane(element: HTMLElement, { rows, cols }: Pane): void {
  element.style.clipPath = `rect(${rows.from - 1}px ${cols.to}px ${rows.to}px ${cols.from - 1}px)`;
}

/**
 * A rectangle of the view with the grid lines around it, on the same device pixels as on the canvas. It is cut off
 * outside its pane, because browsers limit the size of an element and a whole column can be longer.
 */
export function frameAround({ left, top, width, height }: Rect, { rows, cols }: Pane): Rect {
  const edges = (start: number, size: number, { from, to }: Pane["rows"]) => {
    const near = (edge: number) => toDevice(Math.max(from - OUT_OF_VIEW, Math.min(edge, to + OUT_OF_VIEW)));
    const first = near(start) - thinLineWidth();
    return [first / dpr(), (near(start + size) - first) / dpr()] as const;
  };
  const [[x, across], [y, down]] = [edges(left, width, cols), edges(top, height, rows)];
  return { left: x, top: y, width: across, height: down };
}
