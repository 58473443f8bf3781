import { CellRange, type Dimension } from "../cells/CellRange.ts";
import type { Merges } from "../cells/Merges.ts";
import type { ImageAnchor } from "../sheetRecord.ts";
import type { Band, Track } from "./Track.ts";

export interface Point {
  x: number;
  y: number;
}

export interface Rect {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** One of the four parts into which frozen rows and columns cut the view. */
export interface Pane {
  rows: Band;
  cols: Band;
}

/**
 * The cell at a point of the view, with its rectangle. On a header `ri` or `ci` is -1. In a merged area it is the first
 * cell, with the rectangle of the whole area.
 */
export interface CellAtPoint extends Rect {
  ri: number;
  ci: number;
}

const UNSIZED_IMAGE = 64;

/**
 * Where everything on a sheet lies at one moment; after a change the model gives another layout. Sheet coordinates
 * begin at the corner of A1; view coordinates at the corner of the canvas, before the headers.
 */
export class SheetLayout {
  readonly rows: Track;
  readonly cols: Track;
  readonly zoom: number;
  readonly #merges: Merges;

  constructor(rows: Track, cols: Track, merges: Merges, zoom: number) {
    this.rows = rows;
    this.cols = cols;
    this.#merges = merges;
    this.zoom = zoom;
  }

  track(dimension: Dimension): Track {
    return dimension === "row" ? this.rows : this.cols;
  }

  /** The scrolling pane first and the frozen corner last. If nothing is frozen, all panes but the first are empty. */
  get panes(): Pane[] {
    const bands = ({ scrolled, frozen }: Track) => [scrolled, frozen];
    return bands(this.rows).flatMap((rows) => bands(this.cols).map((cols) => ({ rows, cols })));
  }

  /** The range's rectangle in sheet coordinates, which begin at the corner of A1. */
  sheetRect({ firstRow, firstCol, lastRow, lastCol }: CellRange): Rect {
    const [rows, cols] = [this.rows.axis, this.cols.axis];
    return {
      left: cols.offset(firstCol),
      top: rows.offset(firstRow),
      width: cols.size(firstCol, lastCol),
      height: rows.size(firstRow, lastRow),
    };
  }

  /** The pane in which a rectangle of the sheet begins. */
  paneOf({ left, top }: Rect): Pane {
    return { rows: this.rows.bandOf(top), cols: this.cols.bandOf(left) };
  }

  /** Turns a rectangle from sheet into view coordinates, as the given pane shows it. */
  inView(rect: Rect, { rows, cols }: Pane = this.paneOf(rect)): Rect {
    return { ...rect, left: rect.left + cols.shift, top: rect.top + rows.shift };
  }

  /** The range's rectangle in view coordinates, which begin at the corner of the canvas. */
  getRect(range: CellRange): Rect {
    return this.inView(this.sheetRect(range));
  }

  getCellRectByXY({ x, y }: Point): CellAtPoint {
    const [ri, ci] = [this.rows.indexAt(y), this.cols.indexAt(x)];
    const merged = this.#merges.getFirstIncludes(ri, ci);
    if (merged) return { ...this.getRect(merged), ri: merged.firstRow, ci: merged.firstCol };
    return {
      ...this.getRect(new CellRange(ri, ci)),
      ...(ri < 0 && { top: 0, height: this.rows.header }),
      ...(ci < 0 && { left: 0, width: this.cols.header }),
      ri,
      ci,
    };
  }

  /** The picture's rectangle in sheet coordinates, which begin at the corner of A1. */
  getImageDisplayRect({ col = 0, row = 0, width, height, brCol, brRow }: ImageAnchor): Rect {
    const [rows, cols] = [this.rows.axis, this.cols.axis];
    const [left, top] = [cols.offsetOfFraction(col), rows.offsetOfFraction(row)];
    if (width !== undefined && height !== undefined) {
      return { left, top, width: width * this.zoom, height: height * this.zoom };
    }
    if (brCol === undefined || brRow === undefined) {
      return { left, top, width: UNSIZED_IMAGE, height: UNSIZED_IMAGE };
    }
    return {
      left,
      top,
      width: Math.max(1, cols.offsetOfFraction(brCol) - left),
      height: Math.max(1, rows.offsetOfFraction(brRow) - top),
    };
  }

  /**
   * The anchor of a picture that was moved or resized to `rect`. It gives the size as the old anchor did: as width and
   * height, or by a second corner.
   */
  applyAnchorRect({ width, height, brCol, brRow, ...rest }: ImageAnchor, rect: Rect): ImageAnchor {
    const [rows, cols] = [this.rows.axis, this.cols.axis];
    const moved = { ...rest, col: cols.fractionAt(rect.left), row: rows.fractionAt(rect.top) };
    const hasOwnSize = (width ?? height) !== undefined || (brCol ?? brRow) === undefined;
    if (hasOwnSize) return { ...moved, width: rect.width / this.zoom, height: rect.height / this.zoom };
    return {
      ...moved,
      brCol: cols.fractionAt(rect.left + rect.width),
      brRow: rows.fractionAt(rect.top + rect.height),
    };
  }
}
