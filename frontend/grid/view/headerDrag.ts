import type { Actions } from "../actions.ts";
import type { Dimension, Span } from "../cells/CellRange.ts";
import { place } from "../dom/elements.ts";
import type { Track } from "../layout/Track.ts";
import type { ViewParts } from "./commands.ts";

const DRAG_THRESHOLD = 4;

/**
 * The index before which a dragged row or column would land, which is the gap nearest to the pointer. Undefined while
 * the pointer is before the first cell.
 */
function gapAt(track: Track, point: number): number | undefined {
  const index = track.indexAt(point);
  if (index < 0) return undefined;
  const middle = track.place(track.axis.offset(index)) + track.axis.size(index) / 2;
  return point < middle ? index : index + 1;
}

/**
 * Handles a press on a header. A drag then moves the selected rows or columns; a press without a drag selects the
 * pressed one. Returns false if moving is not allowed, so that the caller can start an ordinary selection.
 */
export function beginHeaderDrag(
  { surface, selecting }: ViewParts,
  { report, allows }: Actions,
  dimension: Dimension,
  index: number,
  press: MouseEvent,
): boolean {
  const { data, headerDrop } = surface;
  const isRow = dimension === "row";
  const [first, last] = data.selector.range.span(dimension);
  const isSelected = first <= index && index <= last;
  const span: Span = isSelected ? [first, last] : [index, index];
  if (!allows({ type: "move", dimension, span, insertAt: index })) return false;
  const selectPressed = () => selecting.start(isRow ? { ri: index, ci: -1 } : { ri: -1, ci: index });
  if (!isSelected) selectPressed();
  const along = (event: MouseEvent) => surface.pointOf(event)[isRow ? "y" : "x"];
  let insertAt: number | undefined;
  surface.lifetime.trackPointer(
    (event) => {
      if (insertAt === undefined && Math.abs(along(event) - along(press)) <= DRAG_THRESHOLD) return;
      const { layout } = data;
      const track = layout.track(dimension);
      insertAt = gapAt(track, along(event)) ?? span[0];
      const edge = track.place(track.axis.offset(insertAt)) - 1;
      const { rows, cols } = layout;
      headerDrop.dataset.axis = isRow ? "row" : "col";
      headerDrop.hidden = false;
      if (isRow) place(headerDrop, { left: cols.header, top: edge, width: cols.area, height: 2 });
      else place(headerDrop, { left: edge, top: rows.header, width: 2, height: rows.area });
    },
    () => {
      headerDrop.hidden = true;
      if (insertAt !== undefined) report({ type: "move", dimension, span, insertAt });
      else if (isSelected) selectPressed();
    },
  );
  return true;
}
