import { CellRange, type Dimension } from "./CellRange.ts";
import { RangeIndex } from "./RangeIndex.ts";
import type { Renumbering } from "./Renumbering.ts";

/** The merged areas, each of more than one cell. Immutable. */
export class Merges {
  readonly list: readonly CellRange[];
  #index: RangeIndex<CellRange> | undefined;

  constructor(list: readonly (CellRange | undefined)[] = []) {
    this.list = list.filter((area): area is CellRange => area?.multiple() === true);
  }

  static from(refs: readonly string[]): Merges {
    return new Merges(refs.map((ref) => CellRange.parse(ref)));
  }

  get #areas(): RangeIndex<CellRange> {
    this.#index ??= new RangeIndex(this.list, (area) => area);
    return this.#index;
  }

  getFirstIncludes(ri: number, ci: number): CellRange | undefined {
    return this.#areas.at(ri, ci);
  }

  touching(range: CellRange): CellRange[] {
    return this.#areas.touching(range);
  }

  /** The range, grown until it cuts through no merged area. */
  union(range: CellRange): CellRange {
    for (let grown = range; ; ) {
      const next = this.touching(grown).reduce((all, area) => all.union(area), grown);
      if (next.equals(grown)) return grown;
      grown = next;
    }
  }

  /** Areas never overlap: the new ones replace those that they touch. */
  with(areas: readonly CellRange[]): Merges {
    if (areas.length === 0) return this;
    return new Merges([...this.without(areas.flatMap((area) => this.touching(area))).list, ...areas]);
  }

  without(areas: readonly (CellRange | undefined)[]): Merges {
    if (areas.length === 0) return this;
    const gone = new Set(areas);
    return new Merges(this.list.filter((area) => !gone.has(area)));
  }

  /** A merged area is dissolved when a move of rows or columns pulls its cells apart. */
  renumbered(dimension: Dimension, change: Renumbering): Merges {
    return new Merges(
      this.list.map((area) => {
        const [piece, ...others] = change.pieces(area.span(dimension));
        return piece && others.length === 0 ? area.withSpan(dimension, piece) : undefined;
      }),
    );
  }

  getData(): string[] {
    return this.list.map(String);
  }
}
