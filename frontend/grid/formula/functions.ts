import { readAmount } from "../cells/amount.ts";

/** The result of a formula that has no value, such as #DIV/0!. Every calculation that uses it gives the same error. */
export class FormulaError {
  readonly text: string;

  constructor(text: string) {
    this.text = text;
  }
}

export const UNKNOWN_NAME = new FormulaError("#NAME?");
const DIVISION_BY_ZERO = new FormulaError("#DIV/0!");
const NOT_A_NUMBER = new FormulaError("#VALUE!");
const TOO_LARGE = new FormulaError("#NUM!");

/** An empty cell is null: 0 in a sum, nothing in a text. */
export type Value = number | string | boolean | null | FormulaError;

/** The arguments of a function. The empty cells of a range are counted, never listed: a range may have billions. */
export interface Arguments {
  values: Value[];
  empty: number;
}

export type Arithmetic = "+" | "-" | "*" | "/";
export type Comparison = "=" | "==" | ">" | ">=" | "<" | "<=";

const isError = (value: Value) => value instanceof FormulaError;
const finite = (number: number) => (Number.isFinite(number) ? number : TOO_LARGE);
const withoutNoise = (number: number) => Number(number.toPrecision(15));

/** NaN for a text that is no number. */
function toNumber(value: Exclude<Value, FormulaError>): number {
  return typeof value === "string" ? readAmount(value) : Number(value);
}

/** The value of a cell without a formula. An amount such as "$1,250" is a text until a formula calculates with it. */
export function valueOfText(text: string): Value {
  if (text.trim() === "") return null;
  const number = Number(text);
  return Number.isFinite(number) ? number : text;
}

export function showValue(value: Value): string {
  if (isError(value)) return value.text;
  return String(typeof value === "number" ? withoutNoise(value) : (value ?? 0));
}

export function calculate(operator: Arithmetic, left: Value, right: Value): Value {
  if (isError(left)) return left;
  if (isError(right)) return right;
  const [a, b] = [toNumber(left), toNumber(right)];
  if (Number.isNaN(a) || Number.isNaN(b)) return NOT_A_NUMBER;
  if (operator === "*") return finite(a * b);
  if (operator === "/") return b === 0 ? DIVISION_BY_ZERO : finite(a / b);
  return finite(add(a, operator === "+" ? b : -b));
}

/** Rounds off the error that shows when two near values are subtracted: 100.1 - 100 would give 0.09999999999999432. */
function add(a: number, b: number): number {
  const sum = a + b;
  const larger = Math.max(Math.abs(a), Math.abs(b));
  if (Math.abs(sum) >= larger || Number.isInteger(sum)) return sum;
  const decimals = 14 - Math.floor(Math.log10(larger));
  return decimals >= 0 && decimals <= 100 ? Number(sum.toFixed(decimals)) : sum;
}

export function compare(operator: Comparison, left: Value, right: Value): Value {
  if (isError(left)) return left;
  if (isError(right)) return right;
  const [a, b] = [left, right].map((value) => {
    const number = toNumber(value);
    return Number.isNaN(number) ? String(value) : withoutNoise(number);
  }) as [number | string, number | string];
  if (operator === "=" || operator === "==") return a === b;
  if (operator === ">") return a > b;
  if (operator === "<") return a < b;
  return operator === ">=" ? a >= b : a <= b;
}

/** Texts among the arguments, such as a column's heading, are passed over. */
function ofNumbers(result: (numbers: number[], empty: number) => Value) {
  return ({ values, empty }: Arguments): Value => {
    const numbers: number[] = [];
    for (const value of values) {
      if (isError(value)) return value;
      const number = toNumber(value);
      if (!Number.isNaN(number)) numbers.push(number);
    }
    return result(numbers, empty);
  };
}

/** Adds up the rounding errors as well. Otherwise a hundred thousand prices would not add up to the cent. */
function sum(numbers: number[]): number {
  let [total, lost] = [0, 0];
  for (const number of numbers) {
    const next = total + number;
    lost += Math.abs(total) >= Math.abs(number) ? total - next + number : number - next + total;
    total = next;
  }
  return total + lost;
}

function extreme(pick: (a: number, b: number) => number) {
  return ofNumbers((numbers, empty) =>
    numbers.reduce((best, number) => pick(best, number), empty > 0 ? 0 : (numbers[0] ?? 0)),
  );
}

export const functionsByKey = {
  SUM: ofNumbers((numbers) => finite(sum(numbers))),
  AVERAGE: ofNumbers((numbers, empty) => calculate("/", finite(sum(numbers)), numbers.length + empty)),
  MAX: extreme(Math.max),
  MIN: extreme(Math.min),
  IF: ({ values: [condition = false, then = true, otherwise = false] }) => {
    if (isError(condition)) return condition;
    return condition ? then : otherwise;
  },
  AND: ({ values, empty }) => values.find(isError) ?? (empty === 0 && values.every(Boolean)),
  OR: ({ values }) => values.find(isError) ?? values.some(Boolean),
  CONCAT: ({ values }) =>
    values.find(isError) ?? values.map((value) => (value === null ? "" : showValue(value))).join(""),
} satisfies Record<string, (given: Arguments) => Value>;

export type FunctionKey = keyof typeof functionsByKey;

export const isFunctionKey = (name: string): name is FunctionKey => Object.hasOwn(functionsByKey, name);

/** The functions in the order in which the toolbar and the editor offer them, with a divider between the groups. */
export const FUNCTION_MENU: FunctionKey[][] = [
  ["SUM", "AVERAGE", "MAX", "MIN", "CONCAT"],
  ["IF", "AND", "OR"],
];
