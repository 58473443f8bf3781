import { completeStyle, type FullStyle } from "../settings.ts";
import type { CellStyle } from "../sheetRecord.ts";

/** A sheet's styles, each kept once. Immutable. */
export class Styles {
  readonly list: readonly CellStyle[];
  readonly #base: FullStyle;
  readonly #complete: FullStyle[] = [];
  #keys: string[] | undefined;

  constructor(list: readonly CellStyle[], base: FullStyle) {
    this.list = list;
    this.#base = base;
  }

  own(index: number | undefined): CellStyle | undefined {
    return index === undefined ? undefined : this.list[index];
  }

  /** The style with all defaults. One index always gives the same object, so it can be the key of a cache. */
  complete(index: number | undefined): FullStyle {
    const own = this.own(index);
    if (!own || index === undefined) return this.#base;
    this.#complete[index] ??= completeStyle(this.#base, own);
    return this.#complete[index];
  }

  /** A list of styles that contains this one, and the style's index in it. */
  with(style: CellStyle): [Styles, number] {
    this.#keys ??= this.list.map(keyOf);
    const key = keyOf(style);
    const index = this.#keys.indexOf(key);
    if (index >= 0) return [this, index];
    const longer = new Styles([...this.list, style], this.#base);
    longer.#keys = [...this.#keys, key];
    return [longer, this.list.length];
  }
}

/** Equal styles have the same key, in whatever order their fields were written. */
function keyOf(style: CellStyle): string {
  return JSON.stringify(style, (_, value) =>
    value?.constructor === Object
      ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)))
      : value,
  );
}
