import { type Area, cellsIn } from "./references.ts";

export type CellValue = string | number | boolean | undefined;

/** An error that a cell shows in place of a result, such as "#N/A". Formulas can react to it, as with IFERROR. */
export class CellError extends Error {}

/** Gives up on a formula whose result isn't sure. A program that knows all functions has to compute it. */
export function notPlain(): never {
  throw new Error("Not plain");
}

export const isError = (value: CellValue): value is string =>
  typeof value === "string" && /^#(N\/A|DIV\/0!|VALUE!|REF!|NAME\?|NUM!|NULL!)$/.test(value);

export function withoutError(value: CellValue): CellValue {
  if (isError(value)) throw new CellError(value);
  return value;
}

/** Rounds to fifteen digits, as all spreadsheet programs do. Files hold 0.58 as 0.57999999999999996. */
export function withoutNoise(number: number): number {
  return Number.isFinite(number) ? Number(number.toPrecision(15)) : notPlain();
}

export function numberOf(value: CellValue): number {
  if (value === undefined || typeof value === "number") return value ?? 0;
  // A text without a digit is surely no number. Whether "5%" or "1/2" counts as one depends on the country.
  if (typeof value === "string" && !/\d/.test(value)) throw new CellError("#VALUE!");
  return notPlain();
}

export function textOf(value: CellValue): string {
  if (typeof value === "boolean") return value ? "TRUE" : "FALSE";
  if (typeof value !== "number") return value ?? "";
  const number = withoutNoise(value);
  // Very small and very large numbers are written with an exponent, which isn't done here.
  const isShort = number === 0 || (Math.abs(number) >= 1e-4 && Math.abs(number) < 1e15);
  return isShort ? String(number) : notPlain();
}

export const isTrue = (value: CellValue) => (typeof value === "string" ? notPlain() : Boolean(value));

const ORDER = ["number", "string", "boolean"];

/** What an empty cell counts as in a comparison: it equals 0, the empty text and FALSE. */
const emptyBeside = (other: CellValue) => (other === "" || other === false ? other : 0);

/**
 * Below 0 if the first value is smaller, 0 if both are equal, and NaN for two different texts. Any text is greater than
 * any number.
 */
function difference(one: CellValue, other: CellValue): number {
  const [first, second] = [one ?? emptyBeside(other), other ?? emptyBeside(one)];
  if (typeof first === "string" && typeof second === "string")
    return first.toLowerCase() === second.toLowerCase() ? 0 : Number.NaN;
  if (typeof first !== typeof second) return ORDER.indexOf(typeof first) - ORDER.indexOf(typeof second);
  const rest = withoutNoise(Number(first)) - withoutNoise(Number(second));
  // A tiny difference isn't sure: whether Excel takes 1.1 * 3 - 3.3 for 0 depends on where in the formula it stands.
  return rest !== 0 && Math.abs(rest) < 1e-9 ? notPlain() : rest;
}

/** Tells which value comes first. For two texts that depends on the language, so it isn't decided here. */
function order(one: CellValue, other: CellValue): number {
  const found = difference(one, other);
  return Number.isNaN(found) ? notPlain() : found;
}

export const COMPARISONS = {
  "=": (one: CellValue, other: CellValue) => difference(one, other) === 0,
  "<>": (one: CellValue, other: CellValue) => difference(one, other) !== 0,
  "<": (one: CellValue, other: CellValue) => order(one, other) < 0,
  "<=": (one: CellValue, other: CellValue) => order(one, other) <= 0,
  ">": (one: CellValue, other: CellValue) => order(one, other) > 0,
  ">=": (one: CellValue, other: CellValue) => order(one, other) >= 0,
};

/** What a formula can read of its workbook. */
export interface Surroundings {
  /**
   * Gives a function that reads the sheet's cells. It fails for a cell whose value isn't known. An error such as "#N/A"
   * comes as a text.
   */
  sheetNamed(name: string): (row: number, column: number) => CellValue;
  /** The formula that a name stands for. */
  meaningOf(name: string): string | undefined;
  /** The last row that has cells. References to whole columns are read no further. */
  lastRow: number;
  /** Today as a number of days, as cells hold it. */
  today: number;
  /** The cells in which formulas have searched, by their sheet and columns. */
  searched: Map<string, SearchedCells>;
}

/** How many cells were read so far from the row `top` on, and the place of the first one with each value. */
interface SearchedCells {
  top: number;
  count: number;
  places: Map<CellValue, number>;
}

/** The same for two values that a search takes for equal. */
function keyOf(value: CellValue): CellValue {
  if (typeof value === "string") return value.toLowerCase();
  return typeof value === "number" ? withoutNoise(value) : value;
}

/** The cells that a formula names. */
export class CellRange {
  readonly #surroundings: Surroundings;
  readonly #sheet: string;
  readonly #area: Area;

  constructor(surroundings: Surroundings, sheet: string, area: Area) {
    this.#surroundings = surroundings;
    this.#sheet = sheet;
    this.#area = area;
  }

  get top(): number {
    return this.#area.top;
  }

  get height(): number {
    return this.#area.bottom - this.#area.top + 1;
  }

  get width(): number {
    return this.#area.right - this.#area.left + 1;
  }

  at(row: number, column: number): CellValue {
    if (!(row >= 0 && row < this.height && column >= 0 && column < this.width)) throw new CellError("#REF!");
    const { top, left } = this.#area;
    return withoutError(this.#surroundings.sheetNamed(this.#sheet)(top + row, left + column));
  }

  /**
   * The place of the first cell with this value, in the order of `values`. From the second search on, what was read is
   * kept: a price list of ten thousand articles may look up each of them in a list as long.
   */
  find(wanted: CellValue, width = this.width): number | undefined {
    const { top, left, bottom } = this.#area;
    const { lastRow, searched, sheetNamed } = this.#surroundings;
    const columns = `${this.#sheet} ${left} ${width}`;
    const key = keyOf(wanted);
    const cells = searched.get(columns);
    // Where each formula searches from its own row on, keeping the values would take ten times as long.
    if (cells?.top !== top) {
      searched.set(columns, { top, count: 0, places: new Map() });
      let at = 0;
      for (const value of this.values(width)) {
        if (keyOf(value) === key) return at;
        at++;
      }
      return undefined;
    }
    const read = sheetNamed(this.#sheet);
    const end = (Math.min(bottom, lastRow) - top + 1) * width;
    while (!cells.places.has(key) && cells.count < end) {
      const found = keyOf(read(top + Math.floor(cells.count / width), left + (cells.count % width)));
      if (!cells.places.has(found)) cells.places.set(found, cells.count);
      cells.count++;
    }
    const place = cells.places.get(key);
    return place !== undefined && place < end ? place : undefined;
  }

  /** The values of the cells. An error such as "#N/A" comes as a text, and doesn't end the reading. */
  *values(width = this.width): Generator<CellValue> {
    const { top, left, bottom } = this.#area;
    const read = this.#surroundings.sheetNamed(this.#sheet);
    const area = { top, left, bottom: Math.min(bottom, this.#surroundings.lastRow), right: left + width - 1 };
    for (const { row, column } of cellsIn(area)) yield read(row, column);
  }
}
