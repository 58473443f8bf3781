import type { Span } from "./CellRange.ts";

/** How rows or columns get new numbers. Everything that points at cells follows through one of these. */
export interface Renumbering {
  /** How many more there are afterwards. */
  growth: number;
  /** Nothing for one that is deleted. */
  index(old: number): number | undefined;
  /** A span as one piece: it takes in what is put inside it and loses what is taken out. */
  span(old: Span): Span | undefined;
  /** Where the parts of a span end up, for what must stay on its own cells when a move tears it. */
  pieces(old: Span): Span[];
}

export function insertion(at: number, count: number): Renumbering {
  const index = (old: number) => (old >= at ? old + count : old);
  const span = ([first, last]: Span): Span => [index(first), index(last)];
  return { growth: count, index, span, pieces: (old) => [span(old)] };
}

/** The indexes need not be neighbours: in a sorted or filtered sheet the selected rows lie anywhere. */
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

/** Moves a block into the gap before the old index `insertAt`. Nothing when it would land where it is. */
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
  /** The old parts of a span, each of which moves as one. */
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

/** A record by index under the new numbers. */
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
