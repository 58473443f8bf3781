import type { Span } from "../cells/CellRange.ts";
import type { Axis } from "./Axis.ts";

/** The frozen or the scrolling part of the view in one direction, in view coordinates. */
export interface Band {
  from: number;
  to: number;
  /** Added to an offset from the beginning of the sheet, this gives the position in the view. */
  shift: number;
}

/** The largest share of the view that frozen rows or columns may take, so that a narrow view has room for the rest. */
const MOST_FROZEN = 2 / 3;

interface TrackState {
  axis: Axis;
  /** The height of the column letters, or the width of the row numbers. */
  header: number;
  /** The height or width of the view, with its header. */
  length: number;
  frozenCount: number;
  scroll: number;
}

/** How the view is divided in one direction: the header, then the frozen cells, then the scrolling cells. */
export class Track {
  readonly axis: Axis;
  readonly header: number;
  readonly length: number;
  readonly frozenSize: number;
  readonly maxScroll: number;
  readonly scroll: number;
  readonly frozen: Band;
  readonly scrolled: Band;

  constructor({ axis, header, length, frozenCount, scroll }: TrackState) {
    this.axis = axis;
    this.header = header;
    this.length = Math.max(header, length);
    // Frozen rows or columns may take at most the share `MOST_FROZEN` of the view. Before the view is first measured,
    // it has no size of which to take a share.
    const fitting = this.area > 0 ? axis.indexAt(this.area * MOST_FROZEN) : frozenCount;
    this.frozenSize = axis.offset(Math.min(frozenCount, fitting));
    this.maxScroll = Math.max(0, axis.total - this.area);
    this.scroll = Math.max(0, Math.min(Math.round(scroll), this.maxScroll));
    const split = Math.min(header + this.frozenSize, this.length);
    this.frozen = { from: header, to: split, shift: header };
    this.scrolled = { from: split, to: this.length, shift: header - this.scroll };
  }

  /** The height or width that is left for cells, without the header. */
  get area(): number {
    return this.length - this.header;
  }

  /** The part of the view, frozen or scrolling, that shows this offset of the sheet. */
  bandOf(offset: number): Band {
    return offset < this.frozenSize ? this.frozen : this.scrolled;
  }

  /** Converts an offset from the beginning of the sheet to a position in the view. */
  place(offset: number): number {
    return offset + this.bandOf(offset).shift;
  }

  /** The row or column at a position in the view; -1 on the header. */
  indexAt(point: number): number {
    if (point < this.header) return -1;
    return this.axis.indexAt(point - this.bandOf(point - this.header).shift);
  }

  /** The rows or columns in a band. Cells, grid lines and headers are all drawn from this list, so that they match. */
  visibleIn({ from, to, shift }: Band): number[] {
    const indexes: number[] = [];
    if (from >= to || from - shift >= this.axis.total) return indexes;
    let index: number | undefined = this.axis.indexAt(from - shift);
    while (index !== undefined && this.axis.offset(index) + shift < to) {
      indexes.push(index);
      index = this.axis.nextVisible(index);
    }
    return indexes;
  }

  /** The scroll offset that shows these rows or columns, or at least the first of them, with the least movement. */
  scrollToShow([first, last]: Span): number {
    const start = this.axis.offset(first);
    if (start < this.frozenSize) return this.scroll;
    return Math.min(start - this.frozenSize, Math.max(this.scroll, this.axis.offset(last + 1) - this.area));
  }
}
