import type { Span } from "./CellRange.ts";

/**
 * How rows or columns are numbered after some were inserted, deleted or moved. Formulas, merged areas, links and
 * whatever else points at cells is brought up to date with it.
 */
export interface Renumbering {
  /** How many more rows or columns there are afterwards; negative after a deletion. */
  growth: number;
  /** The new number of a row or column; undefined if it was deleted. */
  index(old: number): number | undefined;
  /**
   * The new place of a span that stays in one piece. It grows by what is inserted or moved into it, and shrinks by what
   * is taken out.
   */
  span(old: Span): Span | undefined;
  /**
   * The new places of a span's parts, if a move pulls them apart. Merged areas and validations use this, because they
   * stay with their cells; a formula's range stays in one piece.
   */
  pieces(old: Span): Span[];
}

export function insertion(at: number, count: number): Renumbering {
  const index = (old: number) => (old >= at ? old + count : old);
  const span = ([first, last]: Span): Span => [index(first), index(last)];
  return { growth: count, index, span, pieces: (old) => [span(old)] };
}

/** The indexes need not be neighbours: in a sorted or filtered sheet, selected rows may be stored anywhere. */
export function deletion(indexes: readonly number[]): Renumbering {
  const gone = indexes.toSorted((a, b) => a - b);
  const goneBelow = (limit: number) => {
    let [low, high] = [0, gone.length];
    while (low < high) {
      const middle = (low + high) >>> 1;
      if ((gone[middle] as number) < limit) low = middle + 1;
      else high = middle;
    }
    return low;
  };
  const span = ([first, last]: Span): Span | undefined => {
    const left: Span = [first - goneBelow(first), last - goneBelow(last + 1)];
    return left[0] <= left[1] ? left : undefined;
  };
  return {
    growth: -gone.length,
    index: (old) => span([old, old])?.[0],
    span,
    pieces: (old) => [span(old)].filter((piece) => piece !== undefined),
  };
}

/** Moves a block into the gap before the old index `insertAt`. Undefined if the block would stay where it is. */
export function movement([start, end]: Span, insertAt: number): Renumbering | undefined {
  if (insertAt >= start && insertAt <= end + 1) return undefined;
  const count = end - start + 1;
  const forward = insertAt > end;
  const inBlock = (old: number) => old >= start && old <= end;
  const index = (old: number) => {
    if (inBlock(old)) return old - start + (forward ? insertAt - count : insertAt);
    if (forward) return old > end && old < insertAt ? old - count : old;
    return old >= insertAt && old < start ? old + count : old;
  };
  const cuts = [start, end + 1, insertAt].sort((a, b) => a - b);
  /** Cuts a span into the parts that each move as a whole. */
  const parts = ([first, last]: Span): Span[] => {
    const starts = [first, ...cuts.filter((cut) => cut > first && cut <= last)];
    return starts.map((from, at) => [from, (starts[at + 1] ?? last + 1) - 1]);
  };
  const moved = ([first, last]: Span): Span => [index(first), index(last)];
  const bounds = (spans: Span[]): Span => [Math.min(...spans.flat()), Math.max(...spans.flat())];
  return {
    growth: 0,
    index,
    pieces: (old) => parts(old).map(moved),
    span(old) {
      const whole = bounds(parts(old).map(moved));
      if (whole[1] - whole[0] === old[1] - old[0]) return whole;
      const staying = parts(old).filter(([first]) => !inBlock(first));
      return bounds(staying.map(moved));
    },
  };
}

/** The same values under the new numbers of their rows or columns. */
export function renumberKeys<Value>(
  record: Record<number, Value>,
  change: Renumbering,
): Record<number, Value> {
  const renumbered: Record<number, Value> = {};
  for (const key in record) {
    const index = change.index(Number(key));
    if (index !== undefined) renumbered[index] = record[key] as Value;
  }
  return renumbered;
}
