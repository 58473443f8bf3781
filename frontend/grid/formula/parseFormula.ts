import { CellRange } from "../cells/CellRange.ts";
import { type Arithmetic, type Comparison, isFunctionKey } from "./functions.ts";

/** One step of a formula in postfix order. */
export type Token =
  | { kind: "value"; value: number | string }
  | { kind: "cell" | "range"; range: CellRange }
  | { kind: "negate" | "join" }
  | { kind: "arithmetic"; operator: Arithmetic }
  | { kind: "comparison"; operator: Comparison }
  | { kind: "call"; name: string; count: number };

type Operator = Extract<Token, { kind: "negate" | "join" | "arithmetic" | "comparison" }>;

/**
 * What is being read inside one pair of parentheses. If it has a name, these are the arguments of a function. The whole
 * formula counts as a level without a name.
 */
interface Level {
  name?: string;
  commas: number;
  operators: Operator[];
}

const LONGEST_FORMULA = 32_767;
export const ADDRESS = String.raw`\$?[A-Z]{1,3}\$?\d+`;
/** The next piece of a formula: a text, a function's name with its "(", a reference, a number, or any other sign. */
const PIECES = new RegExp(
  String.raw`\s*(?:"((?:[^"]|"")*)"?|([A-Z_][\w.]*)\s*\(|(${ADDRESS}(?:\s*:\s*${ADDRESS})?)` +
    String.raw`|((?:\d+\.?\d*|\.\d+)(?:E[-+]?\d+)?)|([<>=]=?|\S))`,
  "iy",
);

export const isFormula = (text: string) => text.startsWith("=");

function rank(token: Operator): number {
  if (token.kind === "arithmetic") return "*/".includes(token.operator) ? 3 : 2;
  return { negate: 4, join: 1, comparison: 0 }[token.kind];
}

/**
 * Reads a formula without its "=": numbers, texts, references, + - * / &, parentheses, and calls whose arguments may
 * also be ranges and comparisons. Any other form gives undefined: the cell then shows the formula's text and not a
 * wrong number.
 */
export function parseFormula(formula: string): Token[] | undefined {
  if (formula.length > LONGEST_FORMULA) return undefined;
  const output: Token[] = [];
  const outer: Level[] = [];
  let level: Level = { commas: 0, operators: [] };
  let openCalls = 0;
  /** What was read last. A range must be a whole argument, so only a comma or the call's end may follow it. */
  let last: "opening" | "comma" | "operator" | "operand" | "range" = "opening";

  const flush = (fromRank = 0) => {
    while (level.operators.length > 0 && rank(level.operators.at(-1) as Operator) >= fromRank) {
      output.push(level.operators.pop() as Operator);
    }
  };

  // Not `matchAll`, which copies the regular expression at each call: a sheet may have hundreds of thousands of
  // formulas.
  PIECES.lastIndex = 0;
  for (let piece = PIECES.exec(formula); piece; piece = PIECES.exec(formula)) {
    const [, text, call, ref, number, sign] = piece;
    const afterValue: boolean = last === "operand" || last === "range";
    if (sign === ",") {
      if (!afterValue || !level.name) return undefined;
      flush();
      level.commas++;
      last = "comma";
    } else if (sign === ")") {
      const around = outer.pop();
      if (!around || !(afterValue || (last === "opening" && level.name))) return undefined;
      flush();
      if (level.name) {
        output.push({ kind: "call", name: level.name, count: afterValue ? level.commas + 1 : 0 });
        openCalls--;
      }
      level = around;
      last = "operand";
    } else if (afterValue) {
      const operator = last === "operand" ? binaryOperator(sign, openCalls > 0) : undefined;
      if (!operator) return undefined;
      flush(rank(operator));
      level.operators.push(operator);
      last = "operator";
    } else if (call || sign === "(") {
      outer.push(level);
      level = { name: call?.toUpperCase(), commas: 0, operators: [] };
      if (call) openCalls++;
      last = "opening";
    } else if (sign === "-" || sign === "+") {
      if (sign === "-") level.operators.push({ kind: "negate" });
      last = "operator";
    } else if (ref) {
      const range = CellRange.parse(ref.replace(/\s/g, ""));
      const kind: "range" | "cell" = ref.includes(":") ? "range" : "cell";
      const takesRange = level.name && level.name !== "IF" && last !== "operator";
      if (!range || (kind === "range" && !takesRange)) return undefined;
      output.push({ kind, range });
      last = kind === "range" ? "range" : "operand";
    } else if (sign === undefined) {
      output.push({ kind: "value", value: text?.replaceAll('""', '"') ?? Number(number) });
      last = "operand";
    } else {
      return undefined;
    }
  }
  if (outer.length > 0 || last !== "operand") return undefined;
  flush();
  return output;
}

function binaryOperator(sign: string | undefined, insideCall: boolean): Operator | undefined {
  if (sign === undefined) return undefined;
  if (sign === "&") return { kind: "join" };
  if ("+-*/".includes(sign)) return { kind: "arithmetic", operator: sign as Arithmetic };
  return insideCall && /^[<>=]/.test(sign) ? { kind: "comparison", operator: sign as Comparison } : undefined;
}

/** Whether the grid can compute the formula. If not, converters prefer the result that is stored in the file. */
export function canComputeFormula(text: string): boolean {
  const tokens = isFormula(text) ? parseFormula(text.slice(1)) : undefined;
  return tokens?.every((token) => token.kind !== "call" || isFunctionKey(token.name)) ?? false;
}
