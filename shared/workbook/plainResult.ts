import { type Area, cellsIn, parseArea } from "./references.ts";

export type CellValue = string | number | boolean | undefined;

/** Fails for a cell whose value is not known. */
type ValueReader = (sheet: string, row: number, column: number) => CellValue;

const TOKEN =
  /\s*(?:(\d+(?:\.\d*)?(?:E[-+]?\d+)?|\.\d+)|([A-Z]+)\(|((?:'(?:[^']|'')*'|[\p{L}\p{N}_.]+)!)?(\$?[A-Z]{1,3}\$?\d+(?::\$?[A-Z]{1,3}\$?\d+)?)(?![\w(])|([-+*/%(),]))/iuy;

const sum = (numbers: number[]) => numbers.reduce((all, each) => all + each, 0);
const FUNCTIONS: Record<string, (numbers: number[]) => number> = {
  SUM: sum,
  AVERAGE: (numbers) => sum(numbers) / numbers.length,
  MIN: (numbers) => (numbers.length > 0 ? Math.min(...numbers) : 0),
  MAX: (numbers) => (numbers.length > 0 ? Math.max(...numbers) : 0),
  PRODUCT: (numbers) => numbers.reduce((all, each) => all * each, 1),
};

/** Files hold 0.58 as 0.57999999999999996; every program shows fifteen digits, and rounds by them. */
const withoutNoise = (number: number) => Number(number.toPrecision(15));

function round(number: number, digits: number): number {
  const shifted = Math.round(Number(`${withoutNoise(Math.abs(number))}e${digits}`));
  return Math.sign(number) * Number(`${shifted}e${-digits}`);
}

/**
 * The result of a formula that only calculates with numbers, as most in bills and price lists do. Fails for every other:
 * a program that knows all functions is to find that out.
 */
export function plainResult(formula: string, sheet: string, read: ValueReader): number {
  return new PlainFormula(formula, sheet, read).result();
}

class PlainFormula {
  readonly #tokens: RegExpExecArray[] = [];
  readonly #sheet: string;
  readonly #read: ValueReader;
  #at = 0;

  constructor(formula: string, sheet: string, read: ValueReader) {
    this.#sheet = sheet;
    this.#read = read;
    const tokens = new RegExp(TOKEN);
    while (tokens.lastIndex < formula.trimEnd().length) {
      const token = tokens.exec(formula);
      if (!token) throw new Error("Not plain");
      this.#tokens.push(token);
    }
  }

  result(): number {
    const result = this.#sum();
    if (this.#at < this.#tokens.length || !Number.isFinite(result)) throw new Error("Not plain");
    return withoutNoise(result);
  }

  #take(signs: string): string | undefined {
    const sign = this.#tokens[this.#at]?.[5];
    if (!sign || !signs.includes(sign)) return undefined;
    this.#at++;
    return sign;
  }

  #need(sign: string): void {
    if (!this.#take(sign)) throw new Error("Not plain");
  }

  #sum(): number {
    let result = this.#product();
    for (let sign = this.#take("+-"); sign; sign = this.#take("+-"))
      result += (sign === "-" ? -1 : 1) * this.#product();
    return result;
  }

  #product(): number {
    let result = this.#factor();
    for (let sign = this.#take("*/"); sign; sign = this.#take("*/")) {
      const factor = this.#factor();
      result = sign === "*" ? result * factor : result / factor;
    }
    return result;
  }

  #factor(): number {
    const sign = this.#take("+-");
    if (sign) return sign === "-" ? -this.#factor() : this.#factor();
    let result = this.#operand();
    while (this.#take("%")) result /= 100;
    return result;
  }

  #operand(): number {
    if (this.#take("(")) {
      const result = this.#sum();
      this.#need(")");
      return result;
    }
    const [, number, name, , ref] = this.#tokens[this.#at] ?? [];
    if (name) return this.#call(name.toUpperCase());
    if (number) {
      this.#at++;
      return Number(number);
    }
    if (!ref || ref.includes(":")) throw new Error("Not plain");
    const [value = 0] = this.#cells();
    if (typeof value !== "number") throw new Error("Not plain");
    return value;
  }

  #call(name: string): number {
    this.#at++;
    if (name === "ROUND") {
      const number = this.#sum();
      this.#need(",");
      const digits = this.#sum();
      this.#need(")");
      return round(number, digits);
    }
    const calculate = FUNCTIONS[name];
    if (!calculate) throw new Error("Not plain");
    const numbers: number[] = [];
    do {
      // Texts and switches in cells count for nothing here.
      if (this.#tokens[this.#at]?.[4] && /^[,)]$/.test(this.#tokens[this.#at + 1]?.[5] ?? ""))
        for (const value of this.#cells()) typeof value === "number" && numbers.push(value);
      else numbers.push(this.#sum());
    } while (this.#take(","));
    this.#need(")");
    return calculate(numbers);
  }

  #cells(): CellValue[] {
    const [, , , prefix, ref = ""] = this.#tokens[this.#at++] ?? [];
    const sheet =
      prefix
        ?.slice(0, -1)
        .replace(/^'(.*)'$/s, "$1")
        .replaceAll("''", "'") ?? this.#sheet;
    return [...cellsIn(parseArea(ref) as Area)].map(({ row, column }) => this.#read(sheet, row, column));
  }
}
