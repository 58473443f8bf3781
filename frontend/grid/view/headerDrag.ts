import type { Actions } from "../actions.ts";
import type { Dimension, Span } from "../cells/CellRange.ts";
import { place } from "../dom/elements.ts";
import type { Track } from "../layout/Track.ts";
import type { ViewParts } from "./commands.ts";

const DRAG_THRESHOLD = 4;

/** The gap nearest to a point of the view; nothing on the header. */
function gapAt(track: Track, point: number): number | undefined {
  const index = track.indexAt(point);
  if (index < 0) return undefined;
  const middle = track.place(track.axis.offset(index)) + track.axis.size(index) / 2;
  return point < middle ? index : index + 1;
}

/**
 * A press on a header that may become a move of the selected rows or columns. Without a drag it selects the
 * pressed one. Tells whether moving is allowed; if not, the press is an ordinary one.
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
