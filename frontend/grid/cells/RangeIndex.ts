import type { CellRange } from "./CellRange.ts";

const BAND_ROWS = 32;
/**
 * The index files a range under every band of 32 rows that it touches. A range over more bands than this goes into a
 * list instead, which every look-up checks.
 */
const MOST_BANDS = 64;

const bandOf = (ri: number) => Math.floor(ri / BAND_ROWS);

/** Finds the items at a cell or in a range, without checking all of them. */
export class RangeIndex<Item> {
  readonly #items: readonly Item[];
  readonly #rangeOf: (item: Item) => CellRange;
  readonly #bands = new Map<number, Item[]>();
  readonly #tall: Item[] = [];

  constructor(items: readonly Item[], rangeOf: (item: Item) => CellRange) {
    this.#items = items;
    this.#rangeOf = rangeOf;
    for (const item of items) {
      const { firstRow, lastRow } = rangeOf(item);
      if (bandOf(lastRow) - bandOf(firstRow) > MOST_BANDS) {
        this.#tall.push(item);
        continue;
      }
      for (let band = bandOf(firstRow); band <= bandOf(lastRow); band++) {
        const filed = this.#bands.get(band);
        if (filed) filed.push(item);
        else this.#bands.set(band, [item]);
      }
    }
  }

  at(ri: number, ci: number): Item | undefined {
    if (this.#items.length === 0) return undefined;
    const covers = (item: Item) => this.#rangeOf(item).includes(ri, ci);
    return this.#bands.get(bandOf(ri))?.find(covers) ?? this.#tall.find(covers);
  }

  touching(range: CellRange): Item[] {
    const touches = (item: Item) => this.#rangeOf(item).intersects(range);
    const [first, last] = [bandOf(range.firstRow), bandOf(range.lastRow)];
    if (last - first >= this.#items.length) return this.#items.filter(touches);
    const found = new Set(this.#tall.filter(touches));
    for (let band = first; band <= last; band++) {
      for (const item of this.#bands.get(band) ?? []) if (touches(item)) found.add(item);
    }
    return [...found];
  }
}
