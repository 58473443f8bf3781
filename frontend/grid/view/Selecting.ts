import type { CellRange } from "../cells/CellRange.ts";
import type { CellPlace } from "../model/SheetModel.ts";
import {
  type Direction,
  findParentSelectionRange,
  selectRange,
  selectRangeByEnd,
  selectRangeByStart,
  stepFrom,
  wholeSheet,
} from "../model/selection.ts";
import type { Surface } from "./Surface.ts";
import { bringIntoView, growAtEnd } from "./scrolling.ts";

/** Changes the selection, shows it and fires its event. An index of -1 selects the whole column or row. */
export class Selecting {
  readonly #surface: Surface;
  /** The corner that Shift with an arrow key moves. It is valid only while the range `of` is still selected. */
  #movingEnd: (CellPlace & { of: CellRange }) | undefined;

  constructor(surface: Surface) {
    this.#surface = surface;
  }

  start({ ri, ci }: CellPlace, keepActiveCell = false): void {
    const { data, events } = this.#surface;
    const before = data.selector;
    selectRangeByStart(data, ri, ci);
    if (keepActiveCell) data.selector = { ...before, range: data.selector.range };
    this.#show();
    events.fire("cell-selected", data.getCell(ri, ci), ri, ci);
  }

  extend({ ri, ci }: CellPlace): void {
    const { data, events } = this.#surface;
    selectRangeByEnd(data, ri, ci);
    this.#show();
    this.#movingEnd = ri < 0 || ci < 0 ? undefined : { ri, ci, of: data.selector.range };
    events.fire("cells-selected", data.getCell(ri, ci), data.selector.range);
  }

  setRange(range: CellRange): void {
    const { data, events } = this.#surface;
    selectRange(data, range);
    this.#show();
    const cell = data.getCell(range.firstRow, range.firstCol);
    if (range.multiple()) events.fire("cells-selected", cell, range);
    else events.fire("cell-selected", cell, range.firstRow, range.firstCol);
  }

  /**
   * Selects the whole sheet. With `blockFirst`, as for Ctrl+A, the block of filled cells around the selection is
   * selected first, and the sheet the next time.
   */
  selectAllCells(blockFirst = false): void {
    const { data } = this.#surface;
    this.setRange((blockFirst && findParentSelectionRange(data)) || wholeSheet(data));
  }

  move(direction: Direction, extending: boolean): void {
    const { data } = this.#surface;
    const end =
      extending && this.#movingEnd?.of.equals(data.selector.range) ? this.#movingEnd : data.selector;
    const { ri, ci } = stepFrom(data, end, direction);
    if (extending) this.extend({ ri, ci });
    else this.start({ ri, ci });
    bringIntoView(this.#surface, data.areaAt(ri, ci));
    if (direction === "down" && ri === data.content.rows.len - 1) growAtEnd(this.#surface, "row");
  }

  scrollToCell(cell: CellPlace): void {
    this.start(cell);
    bringIntoView(this.#surface, this.#surface.data.selector.range);
  }

  #show(): void {
    this.#surface.images.clearSelection();
    this.#surface.refresh();
  }
}
