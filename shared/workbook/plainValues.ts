import { type Area, cellsIn } from "./references.ts";

export type CellValue = string | number | boolean | undefined;

/** What a cell shows in place of a result, such as "#N/A". Formulas can ask for it. */
export class CellError extends Error {}

/** For whatever a program that knows all functions is to find out. */
export function notPlain(): never {
  throw new Error("Not plain");
}

export const isError = (value: CellValue): value is string =>
  typeof value === "string" && /^#(N\/A|DIV\/0!|VALUE!|REF!|NAME\?|NUM!|NULL!)$/.test(value);

export function withoutError(value: CellValue): CellValue {
  if (isError(value)) throw new CellError(value);
  return value;
}

/** Files hold 0.58 as 0.57999999999999996; every program shows fifteen digits, and rounds by them. */
export function withoutNoise(number: number): number {
  return Number.isFinite(number) ? Number(number.toPrecision(15)) : notPlain();
}

export function numberOf(value: CellValue): number {
  if (value === undefined || typeof value === "number") return value ?? 0;
  // Whether "5%" or "1/2" counts as a number depends on the country.
  if (typeof value === "string" && !/\d/.test(value)) throw new CellError("#VALUE!");
  return notPlain();
}

export function textOf(value: CellValue): string {
  if (typeof value === "boolean") return value ? "TRUE" : "FALSE";
  if (typeof value !== "number") return value ?? "";
  const number = withoutNoise(value);
  // Others are written with an exponent.
  const isShort = number === 0 || (Math.abs(number) >= 1e-4 && Math.abs(number) < 1e15);
  return isShort ? String(number) : notPlain();
}

export const isTrue = (value: CellValue) => (typeof value === "string" ? notPlain() : Boolean(value));

const ORDER = ["number", "string", "boolean"];

/** An empty cell is an empty text, too. */
const emptyBeside = (other: CellValue) => (other === "" || other === false ? other : 0);

/** Below 0 if the first one is smaller, 0 if both are equal. Any text is more than any number. */
function difference(one: CellValue, other: CellValue): number {
  const [first, second] = [one ?? emptyBeside(other), other ?? emptyBeside(one)];
  if (typeof first === "string" && typeof second === "string")
    return first.toLowerCase() === second.toLowerCase() ? 0 : Number.NaN;
  if (typeof first !== typeof second) return ORDER.indexOf(typeof first) - ORDER.indexOf(typeof second);
  const rest = withoutNoise(Number(first)) - withoutNoise(Number(second));
  // Whether 1.1 * 3 - 3.3 is nothing depends on where in the formula it stands.
  return rest !== 0 && Math.abs(rest) < 1e-9 ? notPlain() : rest;
}

/** Which of two texts comes first depends on the language. */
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

/** What a formula can see. */
export interface Surroundings {
  /** What reads the cells of a sheet. Fails for those whose value is not known. An error is its text. */
  sheetNamed(name: string): (row: number, column: number) => CellValue;
  /** The formula that a name stands for. */
  meaningOf(name: string): string | undefined;
  /** Whole columns are read no further. */
  lastRow: number;
  /** As cells hold it, in days. */
  today: number;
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

  /** Errors among them are texts. */
  *values(width = this.width): Generator<CellValue> {
    const { top, left, bottom } = this.#area;
    const read = this.#surroundings.sheetNamed(this.#sheet);
    const area = { top, left, bottom: Math.min(bottom, this.#surroundings.lastRow), right: left + width - 1 };
    for (const { row, column } of cellsIn(area)) yield read(row, column);
  }
}
