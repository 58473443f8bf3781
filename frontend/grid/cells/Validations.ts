import type { ValidationRecord, Validator } from "../sheetRecord.ts";
import type { StoredRow } from "./address.ts";
import { CellRange, type Dimension, joinSpans } from "./CellRange.ts";
import { RangeIndex } from "./RangeIndex.ts";
import type { Renumbering } from "./Renumbering.ts";

export interface Validation {
  mode: ValidationRecord["mode"];
  range: CellRange;
  validator: Validator;
}

/** The validation rules, one entry for each range. Immutable. Whether a cell passes is not stored but checked anew. */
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

  /** A cell can have only one rule: the cells of the new rule are cut out of the ranges of the old ones. */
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
        joinSpans(change.pieces(old.range.span(dimension))).map((span) => ({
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
