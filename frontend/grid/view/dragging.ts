import type { CellAtPoint, Point } from "../layout/SheetLayout.ts";
import type { Track } from "../layout/Track.ts";
import type { CellPlace } from "../model/SheetModel.ts";
import type { Surface } from "./Surface.ts";

/**
 * A drag scrolls the sheet as soon as the pointer is over the scrollbars, which are this wide. Where the grid reaches
 * the edge of the window, the pointer cannot go any further.
 */
const EDGE = 13;
const FASTEST = 60;

/**
 * Follows a drag that began at a cell, and reports the cell under the pointer; if a header is under the pointer, the
 * cell nearest to it. Near an edge of the view the sheet scrolls on by itself.
 */
export function trackCells(
  surface: Surface,
  press: MouseEvent,
  start: CellPlace,
  onReach: (cell: CellAtPoint) => void,
  onRelease: (event: MouseEvent) => void,
): void {
  const { lifetime } = surface;
  let pointer = press;
  let stopScrolling = () => {};
  const follow = () => {
    const { layout } = surface.data;
    const { x, y } = surface.pointOf(pointer);
    onReach(
      layout.getCellRectByXY({ x: Math.max(x, layout.cols.header), y: Math.max(y, layout.rows.header) }),
    );
    if (scrollTowards(surface, start, { x, y })) stopScrolling = lifetime.nextFrame(follow);
  };
  lifetime.trackPointer(
    (event) => {
      pointer = event;
      stopScrolling();
      follow();
    },
    (event) => {
      stopScrolling();
      onRelease(event);
    },
  );
}

/**
 * Scrolls towards a pointer that has left the cells; the further away it is, the faster. A drag along a header scrolls
 * only in the direction of that header.
 */
function scrollTowards(surface: Surface, start: CellPlace, { x, y }: Point): boolean {
  const { viewport, layout } = surface.data;
  const next = (track: Track, point: number) => {
    const beyond = Math.min(0, point - track.header) + Math.max(0, point - track.length + EDGE);
    return track.scroll + Math.max(-FASTEST, Math.min(beyond, FASTEST));
  };
  const hasMoved = viewport.scrollTo({
    ...(start.ci >= 0 && { x: next(layout.cols, x) }),
    ...(start.ri >= 0 && { y: next(layout.rows, y) }),
  });
  if (hasMoved) surface.invalidate();
  return hasMoved;
}
