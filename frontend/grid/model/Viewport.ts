import { Axis } from "../layout/Axis.ts";
import { SheetLayout } from "../layout/SheetLayout.ts";
import { Track } from "../layout/Track.ts";
import {
  formulaBarHeight,
  type GridSettings,
  MAX_ZOOM_SCALE,
  MIN_ZOOM_SCALE,
  tabBarHeight,
  toolbarHeight,
} from "../settings.ts";
import type { SheetContent } from "./SheetContent.ts";

/** Caches one value until any of its inputs changes. */
class Remembered<Value> {
  #last: { from: unknown[]; value: Value } | undefined;

  get(from: unknown[], make: () => Value): Value {
    if (!this.#last?.from.every((part, place) => part === from[place])) this.#last = { from, value: make() };
    return (this.#last as { value: Value }).value;
  }
}

/** The window onto one sheet: its size, how far it is scrolled, and its zoom. None of it is part of the record. */
export class Viewport {
  readonly #settings: GridSettings;
  readonly #content: () => SheetContent;
  readonly #rowAxis = new Remembered<Axis>();
  readonly #colAxis = new Remembered<Axis>();
  #size = { width: 0, height: 0 };
  #scroll = { x: 0, y: 0 };
  #zoom = 1;

  constructor(settings: GridSettings, content: () => SheetContent) {
    this.#settings = settings;
    this.#content = content;
  }

  /** Asks the page for the grid's size. The browser then computes its layout, which takes too long for every frame. */
  measure(): void {
    const { view, showToolbar, showTabBar } = this.#settings;
    const bars = (showToolbar ? toolbarHeight : 0) + formulaBarHeight + (showTabBar ? tabBarHeight : 0);
    this.#size = { width: view.width(), height: view.height() - bars };
  }

  get layout(): SheetLayout {
    const { rows, cols, rowView, merges, freeze } = this.#content();
    const { row, col } = this.#settings;
    const zoom = this.#zoom;
    // Rounded to whole pixels. With fractions, rows of the same height would be drawn with different heights.
    const zoomed = (size: number) => Math.round(size * zoom);
    const heightOf = (ri: number) => {
      const record = rows.get(rowView.stored(ri));
      return record?.hide || rowView.isFilteredOut(ri) ? 0 : zoomed(record?.height ?? row.height);
    };
    const widthOf = (ci: number) => (cols.get(ci)?.hide ? 0 : zoomed(cols.get(ci)?.width ?? col.width));
    const vertical = new Track({
      axis: this.#rowAxis.get([rows.sizeStamp, rowView, zoom], () => new Axis(rows.len, heightOf)),
      header: zoomed(row.height),
      length: this.#size.height,
      frozenCount: freeze[0],
      scroll: this.#scroll.y,
    });
    const horizontal = new Track({
      axis: this.#colAxis.get([cols, zoom], () => new Axis(cols.len, widthOf)),
      header: zoomed(col.indexWidth),
      length: this.#size.width,
      frozenCount: freeze[1],
      scroll: this.#scroll.x,
    });
    // `Track` limits the scroll offset to the size of the sheet. Keep the limited offset: otherwise a sheet that has
    // shrunk would jump back when it grows again.
    this.#scroll = { x: horizontal.scroll, y: vertical.scroll };
    return new SheetLayout(vertical, horizontal, rowView.shownMerges(merges), zoom);
  }

  /** Scrolls to these offsets, or to the end of the sheet if they lie beyond it. Returns whether the view has moved. */
  scrollTo(wanted: { x?: number; y?: number }): boolean {
    const before = this.layout;
    this.#scroll = { ...this.#scroll, ...wanted };
    const { rows, cols } = this.layout;
    return rows.scroll !== before.rows.scroll || cols.scroll !== before.cols.scroll;
  }

  /** Zooms the view around the cell in its upper left corner. Returns whether the zoom has changed. */
  setZoomScale(scale: number): boolean {
    const zoom = Math.max(MIN_ZOOM_SCALE, Math.min(scale, MAX_ZOOM_SCALE));
    if (zoom === this.#zoom) return false;
    const before = this.layout;
    this.#zoom = zoom;
    const after = this.layout;
    const carried = (old: Track, { axis, frozenSize }: Track) =>
      axis.offsetOfFraction(old.axis.fractionAt(old.scroll + old.frozenSize)) - frozenSize;
    this.scrollTo({ x: carried(before.cols, after.cols), y: carried(before.rows, after.rows) });
    return true;
  }
}
