/** Where the rows, or the columns, of a sheet lie. Hidden ones have the size 0. Every answer is a look-up or a bisection. */
export class Axis {
  readonly count: number;
  readonly total: number;
  /** The offset at which each row or column begins; the last entry is the total size. */
  readonly #starts: Float64Array;

  constructor(count: number, sizeOf: (index: number) => number) {
    this.count = count;
    this.#starts = new Float64Array(count + 1);
    let total = 0;
    for (let index = 0; index < count; index++) {
      total += sizeOf(index);
      this.#starts[index + 1] = total;
    }
    this.total = total;
  }

  offset(index: number): number {
    return index <= 0 ? 0 : (this.#starts[index] ?? this.total);
  }

  size(first: number, last = first): number {
    return this.offset(last + 1) - this.offset(first);
  }

  /** The row or column at an offset. Beyond either end it is the first or the last visible one. */
  indexAt(offset: number): number {
    const inside = Math.max(0, Math.min(offset, this.total - 0.5));
    let [low, high] = [0, this.count - 1];
    while (low < high) {
      const middle = (low + high + 1) >>> 1;
      if (this.offset(middle) <= inside) low = middle;
      else high = middle - 1;
    }
    return low;
  }

  nextVisible(index: number): number | undefined {
    const end = this.offset(index + 1);
    if (end >= this.total) return undefined;
    return this.offset(index + 2) > end ? index + 1 : this.indexAt(end);
  }

  previousVisible(index: number): number | undefined {
    const start = this.offset(index);
    return start > 0 ? this.indexAt(start - 0.5) : undefined;
  }

  /** The offset of a fractional position: 1.5 is the middle of index 1. */
  offsetOfFraction(position: number): number {
    const index = Math.floor(position);
    return this.offset(index) + (position - index) * this.size(index);
  }

  fractionAt(offset: number): number {
    const inside = Math.max(0, Math.min(offset, this.total));
    const index = this.indexAt(inside);
    const size = this.size(index);
    return size > 0 ? index + (inside - this.offset(index)) / size : index;
  }
}
