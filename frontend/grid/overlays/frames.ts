import type { Pane, Rect } from "../layout/SheetLayout.ts";
import { dpr, thinLineWidth, toDevice } from "../paint/pixels.ts";

/** An edge further out than this cannot be seen. */
const OUT_OF_VIEW = 20;

/** Shows, of an element that covers the whole view, only what lies in the pane and on the lines before it. */
export function clipToPane(element: HTMLElement, { rows, cols }: Pane): void {
  element.style.clipPath = `rect(${rows.from - 1}px ${cols.to}px ${rows.to}px ${cols.from - 1}px)`;
}

/**
 * A rectangle of the view with the grid lines around it, on the device pixels that the canvas uses. It is cut off
 * beyond its pane, since a whole column can be longer than an element may be.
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
