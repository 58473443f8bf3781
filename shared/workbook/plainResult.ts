import type { CellPlace } from "./Dependents.ts";
import { divide, FUNCTIONS, type Term } from "./plainFunctions.ts";
import {
  CellError,
  CellRange,
  type CellValue,
  COMPARISONS,
  notPlain,
  numberOf,
  type Surroundings,
  textOf,
  withoutNoise,
} from "./plainValues.ts";
import { type Area, parseArea } from "./references.ts";

const TOKEN =
  /\s*(?:(\d+(?:\.\d*)?(?:E[-+]?\d+)?|\.\d+)|"((?:[^"]|"")*)"|([A-Z]+)\(|(TRUE|FALSE)(?![\p{L}\p{N}_.(!])|((?:'(?:[^']|'')*'|[\p{L}\p{N}_.]+)!)?(\$?[A-Z]{1,3}\$?\d+(?::\$?[A-Z]{1,3}\$?\d+)?|\$?[A-Z]{1,3}:\$?[A-Z]{1,3})(?![\p{L}\p{N}_.(!])|(<>|[<>]=?|[-+*/%(),&=]))/iuy;

type Operators = Record<string, (one: CellValue, other: CellValue) => CellValue>;

/** Those that bind the least come first. */
const OPERATORS: Operators[] = [
  COMPARISONS,
  { "&": (one, other) => textOf(one) + textOf(other) },
  {
    "+": (one, other) => numberOf(one) + numberOf(other),
    "-": (one, other) => numberOf(one) - numberOf(other),
  },
  {
    "*": (one, other) => numberOf(one) * numberOf(other),
    "/": (one, other) => divide(numberOf(one), numberOf(other)),
  },
];

/**
 * The result of a formula as most in quotations and price lists are. Fails with a `CellError` where Excel shows one, and
 * otherwise for whatever is not sure: a program that knows all functions is to find that out.
 */
export function plainResult(formula: string, place: CellPlace, surroundings: Surroundings): CellValue {
  const result = new PlainFormula(formula.replaceAll("_xlfn.", ""), place, surroundings).read().value() ?? 0;
  return typeof result === "number" ? withoutNoise(result) : result;
}

/** What a formula looks up in vain without showing it, as one with IFERROR does. */
export function missingFor(formula: string, place: CellPlace, surroundings: Surroundings): CellValue {
  const open = formula.replace(/\bIF(ERROR|NA)\(/gi, "IF(TRUE,");
  try {
    if (open !== formula) plainResult(open, place, surroundings);
  } catch (error) {
    if (error instanceof CellError) return error.missing;
  }
  return undefined;
}

class PlainFormula {
  readonly #tokens: RegExpExecArray[] = [];
  readonly #place: CellPlace;
  readonly #surroundings: Surroundings;
  #at = 0;

  constructor(formula: string, place: CellPlace, surroundings: Surroundings) {
    this.#place = place;
    this.#surroundings = surroundings;
    const tokens = new RegExp(TOKEN);
    while (tokens.lastIndex < formula.trimEnd().length) this.#tokens.push(tokens.exec(formula) ?? notPlain());
  }

  read(): Term {
    const term = this.#operation();
    return this.#at < this.#tokens.length ? notPlain() : term;
  }

  get #sign(): string {
    return this.#tokens[this.#at]?.[7] ?? "";
  }

  #take(sign: string): boolean {
    const isNext = this.#sign === sign;
    if (isNext) this.#at++;
    return isNext;
  }

  #operation(level = 0): Term {
    const operators = OPERATORS[level];
    if (!operators) return this.#factor();
    let result = this.#operation(level + 1);
    for (let operate = operators[this.#sign]; operate; operate = operators[this.#sign]) {
      this.#at++;
      const [one, other, calculate] = [result, this.#operation(level + 1), operate];
      result = { value: () => calculate(one.value(), other.value()) };
    }
    return result;
  }

  #factor(): Term {
    if (this.#take("+")) return this.#factor();
    if (this.#take("-")) {
      const term = this.#factor();
      return { value: () => -numberOf(term.value()) };
    }
    let result = this.#operand();
    while (this.#take("%")) {
      const term = result;
      result = { value: () => numberOf(term.value()) / 100 };
    }
    return result;
  }

  #operand(): Term {
    if (this.#take("(")) {
      const term = this.#operation();
      return this.#take(")") ? { value: term.value } : notPlain();
    }
    const [, number, text, name, truth, prefix, ref] = this.#tokens[this.#at++] ?? [];
    if (name) return this.#call(name.toUpperCase());
    if (ref) return this.#cells(prefix, parseArea(ref) as Area);
    const value = number ? Number(number) : truth ? /true/i.test(truth) : text?.replaceAll('""', '"');
    return value === undefined ? notPlain() : { value: () => value };
  }

  #cells(prefix: string | undefined, area: Area): Term {
    const sheet = prefix
      ?.slice(0, -1)
      .replace(/^'(.*)'$/s, "$1")
      .replaceAll("''", "'");
    const cells = new CellRange(this.#surroundings, sheet ?? this.#place.sheet, area);
    return { cells, value: () => (cells.height === 1 && cells.width === 1 ? cells.at(0, 0) : notPlain()) };
  }

  #call(name: string): Term {
    const terms: Term[] = [];
    if (!this.#take(")")) {
      do {
        // What is left out counts as empty.
        const isLeftOut = this.#sign === "," || this.#sign === ")";
        terms.push(isLeftOut ? { value: () => undefined } : this.#operation());
      } while (this.#take(","));
      if (!this.#take(")")) notPlain();
    }
    if (name === "TODAY") return { value: () => this.#surroundings.today };
    const { row, column } = this.#place;
    if (name === "ROW" && terms.length === 0)
      terms.push(this.#cells(undefined, { top: row, bottom: row, left: column, right: column }));
    return { value: () => (FUNCTIONS[name] ?? notPlain)(...terms) };
  }
}
