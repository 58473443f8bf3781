/*
 * Turns mouse events on the overlay into selection changes, drags, popups and reported actions. A
 * press is converted to view coordinates and then to a cell, in which a negative index stands for
 * a header; button, Shift key, target and position decide which gesture begins. Gestures that last
 * until the release are followed by `trackCells` or `beginHeaderDrag`. The selection is changed
 * directly through `selecting`, while changes to the sheet go through `report`, which checks
 * whether they are allowed.
 */
import type { Actions } from "../actions.ts";
import type { Dimension } from "../cells/CellRange.ts";
import type { CellAtPoint, Point } from "../layout/SheetLayout.ts";
import { isFilterHeader } from "../model/filtering.ts";
import type { CellPlace } from "../model/SheetModel.ts";
import { autofillRange } from "../model/selection.ts";
import { hiddenBefore } from "../model/structure.ts";
import { Selector } from "../overlays/Selector.ts";
import type { ViewParts } from "./commands.ts";
import { trackCells } from "./dragging.ts";
import { beginHeaderDrag } from "./headerDrag.ts";
import type { Surface } from "./Surface.ts";

const HYPERLINK_CLICK_THRESHOLD = 4;
const FILTER_BUTTON = 20;

export function bindPointer(parts: ViewParts, actions: Actions): void {
  const { surface } = parts;
  surface.overlay.addEventListener("mousedown", (event) => onPress(parts, actions, event));
  // For the menu key of the keyboard, whose event does not name the right mouse button. Right clicks are handled by
  // `onPress`.
  surface.overlay.addEventListener("contextmenu", (event) => {
    if (event.button !== 2 && !surface.editor.hasFocus) showContextMenu(surface, event);
  });
  surface.overlay.addEventListener("mousemove", (event) => {
    // While a button is held, a drag is under way, and cursor, tooltip and resizers stay as they
    // are.
    if (event.buttons === 0) onHover(surface, surface.pointOf(event));
  });
  // Listens on the whole sheet, because the resizers lie beside the overlay and not inside it.
  // Listening on the overlay would hide a resizer as soon as the pointer moved onto it.
  surface.el.addEventListener("mouseleave", () => {
    for (const resizer of Object.values(surface.resizers)) resizer.show(undefined);
  });
}

function isOnFilterButton({ data }: Surface, { x, y }: Point, cell: CellAtPoint): boolean {
  // The button is the bottom right corner of the cell: with left 100 and width 80, x must be
  // beyond 160.
  const inCorner = x > cell.left + cell.width - FILTER_BUTTON && y > cell.top + cell.height - FILTER_BUTTON;
  return inCorner && isFilterHeader(data, cell);
}

function onHover(surface: Surface, point: Point): void {
  const { data, overlay, resizers } = surface;
  const { layout, settings } = data;
  const cell = layout.getCellRectByXY(point);
  const { ri, ci } = cell;
  const link = data.getHyperlink(ri, ci);
  overlay.style.cursor = link || isOnFilterButton(surface, point, cell) ? "pointer" : "";
  overlay.title = link?.tooltip ?? "";
  // The minimum is multiplied by the zoom to match the cell's rectangle, which is in view
  // coordinates: 60 at zoom 1.5 becomes 90.
  const target = (dimension: Dimension, index: number, minimum: number) => ({
    index,
    rect: cell,
    minimum: minimum * layout.zoom,
    canUnhide: hiddenBefore(data, dimension, index).length > 0,
  });
  // A resizer appears only over its own header. Over cells and over the corner both calls pass
  // undefined.
  resizers.row.show(ri >= 0 && ci < 0 ? target("row", ri, settings.row.height) : undefined);
  resizers.column.show(ci >= 0 && ri < 0 ? target("column", ci, settings.col.minWidth) : undefined);
}

function onPress(parts: ViewParts, actions: Actions, event: MouseEvent): void {
  const { surface, selecting, editing } = parts;
  // Otherwise the browser would focus the overlay after this handler, which itself puts the focus where it belongs.
  event.preventDefault();
  // A left press during picking chooses a reference, so the editor must stay open and keep the
  // focus. Any other press commits the text first.
  if (!surface.picking || event.button !== 0) {
    editing.finish();
    surface.takeFocus();
  }
  const point = surface.pointOf(event);
  const cell = surface.data.layout.getCellRectByXY(point);
  const { ri, ci } = cell;
  if (event.button === 2) {
    openContextMenu(parts, cell, event);
  } else if (event.button !== 0) {
    return;
  } else if (surface.picking) {
    selectByDrag(parts, actions, cell, event);
  } else if (ri < 0 && ci < 0) {
    selecting.selectAllCells();
  } else if (Selector.isFillHandle(event.target)) {
    // The handle is recognised by the element pressed, before the tests by cell, because it lies
    // on top of the cells.
    dragFillHandle(surface, actions, event);
  } else if (isOnFilterButton(surface, point, cell)) {
    openSortFilter(surface, cell);
  } else if (ri < 0 || ci < 0) {
    // The corner was dealt with above, so exactly one index is negative here: a negative column
    // means a row header.
    const [dimension, index] = ci < 0 ? (["row", ri] as const) : (["column", ci] as const);
    const moves = !event.shiftKey && beginHeaderDrag(parts, actions, dimension, index, event);
    // Reached with Shift, which extends the selection, or when moving is not allowed, as in read
    // mode.
    if (!moves) selectByDrag(parts, actions, cell, event);
  } else if (event.detail === 2 && !event.shiftKey) {
    // This runs on the second press of a double click, not on its release.
    onDoubleClick(parts, actions, cell);
  } else {
    selectByDrag(parts, actions, cell, event);
  }
}

function openContextMenu(
  { surface, selecting }: ViewParts,
  { ri, ci }: CellAtPoint,
  event: MouseEvent,
): void {
  const { selector, content } = surface.data;
  const { range } = selector;
  // A right click on a header keeps the present selection only if it contains that whole row or column.
  const lastRow = ri < 0 ? content.rows.len - 1 : ri;
  const lastCol = ci < 0 ? content.cols.len - 1 : ci;
  // Tests both ends of the pressed area. For the header of column 3 in a sheet of 100 rows these
  // are (0, 3) and (99, 3); for an ordinary cell both are the cell itself.
  const isSelected = range.includes(Math.max(ri, 0), Math.max(ci, 0)) && range.includes(lastRow, lastCol);
  if (!isSelected) selecting.start({ ri, ci });
  showContextMenu(surface, event);
}

function showContextMenu(
  { data, overlay, contextMenu }: Surface,
  { clientX: x, clientY: y }: MouseEvent,
): void {
  if (data.settings.showContextmenu) contextMenu.setPosition({ x, y }, overlay.getBoundingClientRect());
}

/** Opens the popup for sorting and filtering under a header cell of the filter. */
export function openSortFilter({ data, overlay, sortFilter }: Surface, { ri, ci }: CellPlace): void {
  const { autoFilter } = data.content;
  if (!autoFilter) return;
  const { left, top, height } = data.layout.getRect(data.areaAt(ri, ci));
  const view = overlay.getBoundingClientRect();
  // The layout counts from the overlay's corner but the popup is placed in the window, so the
  // overlay's offset is added, plus a gap of 2 pixels below the cell.
  const corner = { left: view.left + left, top: view.top + top + height + 2 };
  const items = autoFilter.items(ci, data.formulas.inTime());
  const shownTexts = data.shownTexts();
  const labelOf = (value: string) => {
    // The first row that holds a value supplies its label as displayed there. A value without rows
    // is shown as it is.
    const [row] = items.get(value) ?? [];
    return row === undefined ? value : shownTexts(row, ci);
  };
  sortFilter.open({ filter: autoFilter, ci, items, labelOf }, corner);
}

function onDoubleClick(
  { surface, selecting }: ViewParts,
  { report }: Actions,
  { ri, ci }: CellAtPoint,
): void {
  const { data, events } = surface;
  // The cell is selected first because `start-edit` names no cell.
  selecting.start({ ri, ci });
  if (!data.canEditCell(ri, ci)) {
    events.fire("protected-cell-dblclick");
    return;
  }
  const error = data.getValidationError(ri, ci);
  // Reporting an invalid value does not prevent the edit, so the user can still correct it.
  if (error) events.fire("validation-error", error);
  report({ type: "start-edit" });
}

function selectByDrag(parts: ViewParts, { report }: Actions, pressed: CellAtPoint, press: MouseEvent): void {
  const { surface, selecting, editing } = parts;
  const { data } = surface;
  if (press.shiftKey) selecting.extend(pressed);
  else selecting.start(pressed);
  editing.updateFormulaReferenceSelection();
  let last = { ri: pressed.ri, ci: pressed.ci };
  trackCells(
    surface,
    press,
    pressed,
    ({ ri, ci }) => {
      // A drag from a header keeps selecting whole lines: pressed at row 4, column -1 and now over
      // (7, 2), it yields (7, -1).
      const reached = { ri: pressed.ri < 0 ? -1 : ri, ci: pressed.ci < 0 ? -1 : ci };
      // Skips pointer movements within one cell, which would extend the selection to where it
      // already ends.
      if (reached.ri === last.ri && reached.ci === last.ci) return;
      last = reached;
      selecting.extend(reached);
      editing.updateFormulaReferenceSelection();
    },
    (release) => {
      // With a format picked up, the drag has chosen its target. Returning here keeps the same
      // click from also opening a link.
      if (data.clipboard?.kind === "format") {
        report({ type: "apply-paintformat" });
        return;
      }
      const travel = Math.max(
        Math.abs(release.clientX - press.clientX),
        Math.abs(release.clientY - press.clientY),
      );
      // Both conditions are needed: a short movement may cross into another cell, and a long one
      // may end in the same cell. Moving by 3 and 4 pixels still counts as a click, by 0 and 5 it
      // does not.
      const isClick = travel <= HYPERLINK_CLICK_THRESHOLD && last.ri === pressed.ri && last.ci === pressed.ci;
      const link =
        isClick && !press.shiftKey && !surface.picking && data.getHyperlink(pressed.ri, pressed.ci);
      if (link) surface.events.fire("open-link", link);
    },
  );
}

function dragFillHandle(surface: Surface, { report }: Actions, press: MouseEvent): void {
  const { selector, data } = surface;
  trackCells(
    surface,
    press,
    data.selector,
    (cell) => {
      // This range is only a preview; no cell is written before the release.
      selector.autofill = autofillRange(data.selector.range, cell);
      surface.invalidate();
    },
    () => {
      const range = selector.autofill;
      // The preview is cleared before the action is reported, so that it disappears even if the
      // action is refused.
      selector.autofill = undefined;
      surface.invalidate();
      if (range) report({ type: "autofill", range });
    },
  );
}
