import type { Span } from "../cells/CellRange.ts";
import type { Axis } from "./Axis.ts";

/** The frozen or the scrolling stretch of a track, in view coordinates. */
export interface Band {
  from: number;
  to: number;
  /** Added to an offset of the axis, this gives its place in the view. */
  shift: number;
}

/** What is frozen never takes more of the cells' room than this, or a narrow view would show nothing else. */
const MOST_FROZEN = 2 / 3;

interface TrackState {
  axis: Axis;
  /** The room of the column letters, or of the row numbers, before the first cell. */
  header: number;
  /** The view's length, with the header. */
  length: number;
  frozenCount: number;
  scroll: number;
}

/** One direction of the view: the header, then what is frozen, then what scrolls beneath both. */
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
    // Before the view is measured there is no room to share.
    const fitting = this.area > 0 ? axis.indexAt(this.area * MOST_FROZEN) : frozenCount;
    this.frozenSize = axis.offset(Math.min(frozenCount, fitting));
    this.maxScroll = Math.max(0, axis.total - this.area);
    this.scroll = Math.max(0, Math.min(Math.round(scroll), this.maxScroll));
    const split = Math.min(header + this.frozenSize, this.length);
    this.frozen = { from: header, to: split, shift: header };
    this.scrolled = { from: split, to: this.length, shift: header - this.scroll };
  }

  /** The length that cells can take. */
  get area(): number {
    return this.length - this.header;
  }

  /** The band in which an offset of the axis is shown. */
  bandOf(offset: number): Band {
    return offset < this.frozenSize ? this.frozen : this.scrolled;
  }

  /** Where an offset of the axis lies in the view. */
  place(offset: number): number {
    return offset + this.bandOf(offset).shift;
  }

  /** The index at a point of the view; -1 on the header. */
  indexAt(point: number): number {
    if (point < this.header) return -1;
    return this.axis.indexAt(point - this.bandOf(point - this.header).shift);
  }

  /** The one walk over what a band shows: cells, lines and headers are all drawn from it. */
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

  /** The scroll offset nearest to the present one that shows the span, or at least its start. */
  scrollToShow([first, last]: Span): number {
    const start = this.axis.offset(first);
    if (start < this.frozenSize) return this.scroll;
    return Math.min(start - this.frozenSize, Math.max(this.scroll, this.axis.offset(last + 1) - this.area));
  }
}
