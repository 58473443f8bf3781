import type { CellRange } from "../cells/CellRange.ts";
import type { Point } from "../layout/SheetLayout.ts";
import type { Track } from "../layout/Track.ts";
import { selectedLines, wholeSheet } from "../model/selection.ts";
import type { Surface } from "./Surface.ts";

const SCROLL_EXPAND_THRESHOLD = 8;
const MORE_ROWS = 20;
const MORE_COLUMNS = 5;
const WHEEL_ZOOM_STEP = 0.1;
const WHEEL_ZOOM_THROTTLE_MS = 60;
const SWIPE_THRESHOLD = 10;

const isAtEnd = ({ scroll, maxScroll }: Track) => scroll >= maxScroll - SCROLL_EXPAND_THRESHOLD;

/** Scrolls the sheet, unless the in-cell editor has the keyboard focus. Scrolling to the last row adds more rows. */
export function scrollTo(surface: Surface, offset: Partial<Point>): void {
  const { data } = surface;
  // Redraw even if the sheet does not scroll: a scrollbar that the user has dragged then jumps back to its place.
  surface.invalidate();
  if (surface.editor.hasFocus) return;
  const goesDown = offset.y !== undefined && offset.y > data.layout.rows.scroll;
  data.viewport.scrollTo(offset);
  for (const resizer of Object.values(surface.resizers)) resizer.show(undefined);
  if (goesDown) growAtEnd(surface, "row");
}

export function growAtEnd(surface: Surface, dimension: "row" | "column"): void {
  const { data } = surface;
  if (!isAtEnd(data.layout.track(dimension))) return;
  const { range } = data.selector;
  const wasWhole =
    selectedLines(data) &&
    range.span(dimension)[1] - range.span(dimension)[0] === wholeSheet(data).span(dimension)[1];
  data.extend(dimension === "row" ? { rows: MORE_ROWS } : { cols: MORE_COLUMNS });
  if (wasWhole)
    data.selector = { ...data.selector, range: range.withSpan(dimension, wholeSheet(data).span(dimension)) };
  surface.refresh();
}

export function bringIntoView(surface: Surface, range: CellRange): void {
  const { rows, cols } = surface.data.layout;
  surface.data.viewport.scrollTo({
    x: cols.scrollToShow(range.span("column")),
    y: rows.scrollToShow(range.span("row")),
  });
  surface.invalidate();
}

/** Scrolls only in the direction of the larger distance, so that a slightly slanted gesture scrolls straight. */
function scrollBy(surface: Surface, dx: number, dy: number): void {
  const { rows, cols } = surface.data.layout;
  scrollTo(surface, Math.abs(dx) > Math.abs(dy) ? { x: cols.scroll + dx } : { y: rows.scroll + dy });
}

export function bindScrolling(surface: Surface): void {
  bindWheel(surface);
  bindTouch(surface.overlay, (dx, dy) => scrollBy(surface, -dx, -dy));
  // Rows are added while the user scrolls, but columns only when he releases the mouse with the scrollbar at its end.
  surface.scrollbars.horizontal.el.addEventListener("mousedown", () =>
    surface.lifetime.trackPointer(
      () => {},
      () => growAtEnd(surface, "column"),
    ),
  );
}

function bindWheel(surface: Surface): void {
  let lastZoomWheelAt = Number.NEGATIVE_INFINITY;
  const onWheel = (event: WheelEvent) => {
    const { deltaX, deltaY, shiftKey, timeStamp } = event;
    const zooms = event.ctrlKey || event.metaKey;
    // Lists and dialogs lie inside the sheet's element and scroll by themselves.
    if ((event.target as Element).closest("[popover], dialog")) return;
    event.stopPropagation();
    if (zooms || !surface.editor.hasFocus) event.preventDefault();
    if (surface.editor.hasFocus) return;
    if (!zooms) {
      if (shiftKey && deltaX === 0) scrollBy(surface, deltaY, 0);
      else scrollBy(surface, deltaX, deltaY);
    } else if (timeStamp - lastZoomWheelAt >= WHEEL_ZOOM_THROTTLE_MS) {
      lastZoomWheelAt = timeStamp;
      const scale = surface.data.layout.zoom + (deltaY > 0 ? -WHEEL_ZOOM_STEP : WHEEL_ZOOM_STEP);
      if (surface.data.viewport.setZoomScale(Math.round(scale * 100) / 100)) surface.invalidate();
    }
  };
  surface.el.addEventListener("wheel", onWheel, { passive: false });
}

/** Reports a finger's travel in steps of more than a few pixels, so that a tap stays a tap. */
function bindTouch(target: HTMLElement, move: (dx: number, dy: number) => void): void {
  let start: Touch | undefined;
  target.addEventListener(
    "touchstart",
    ({ touches }) => {
      start = touches[0];
    },
    { passive: true },
  );
  const onMove = (event: TouchEvent) => {
    const touch = event.changedTouches[0];
    if (event.cancelable) event.preventDefault();
    if (!start || !touch) return;
    const [dx, dy] = [touch.pageX - start.pageX, touch.pageY - start.pageY];
    if (Math.max(Math.abs(dx), Math.abs(dy)) <= SWIPE_THRESHOLD) return;
    start = touch;
    move(dx, dy);
  };
  target.addEventListener("touchmove", onMove, { passive: false });
}
