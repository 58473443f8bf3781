import type { ValidationRecord, Validator } from "../sheetRecord.ts";
import type { StoredRow } from "./address.ts";
import { CellRange, type Dimension, type Span } from "./CellRange.ts";
import { RangeIndex } from "./RangeIndex.ts";
import type { Renumbering } from "./Renumbering.ts";

export interface Validation {
  mode: ValidationRecord["mode"];
  range: CellRange;
  validator: Validator;
}

/** The rules, one entry for each range. Immutable; whether a cell passes is asked when it is shown. */
export class Validations {
  readonly list: readonly Validation[];
  #index: RangeIndex<Validation> | undefined;

  constructor(list: readonly Validation[] = []) {
    this.list = list;
  }

  static from(records: readonly ValidationRecord[]): Validations {
    return new Validations(
      records.flatMap(({ refs, mode, ...validator }) =>
        refs.flatMap((ref) => CellRange.parse(ref) ?? []).map((range) => ({ mode, range, validator })),
      ),
    );
  }

  at(ri: StoredRow, ci: number): Validation | undefined {
    this.#index ??= new RangeIndex(this.list, ({ range }) => range);
    return this.#index.at(ri, ci);
  }

  /** A cell has one rule: the new one takes its cells from the others. */
  with(added: Validation): Validations {
    const others = this.list.flatMap((old) =>
      old.range.without(added.range).map((range) => ({ ...old, range })),
    );
    return new Validations([...others, added]);
  }

  without(removed: Validation): Validations {
    return new Validations(this.list.filter((validation) => validation !== removed));
  }

  renumbered(dimension: Dimension, change: Renumbering): Validations {
    return new Validations(
      this.list.flatMap((old) =>
        joined(change.pieces(old.range.span(dimension))).map((span) => ({
          ...old,
          range: old.range.withSpan(dimension, span),
        })),
      ),
    );
  }

  getData(): ValidationRecord[] {
    return [...Map.groupBy(this.list, ({ validator }) => validator)].map(([validator, entries]) => ({
      refs: entries.map(({ range }) => String(range)),
      mode: entries[0]?.mode ?? "cell",
      ...validator,
    }));
  }
}

/** Pieces that are neighbours again become one. */
function joined(pieces: Span[]): Span[] {
  const spans: Span[] = [];
  for (const [first, last] of pieces.toSorted(([a], [b]) => a - b)) {
    const before = spans.at(-1);
    if (before?.[1] === first - 1) spans[spans.length - 1] = [before[0], last];
    else spans.push([first, last]);
  }
  return spans;
}
