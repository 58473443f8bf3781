import { type StoredRow, storedRow } from "../cells/address.ts";
import type { CellRange } from "../cells/CellRange.ts";
import type { Results, Rows } from "../cells/Rows.ts";
import {
  type Arguments,
  calculate,
  compare,
  FormulaError,
  functionsByKey,
  isFunctionKey,
  showValue,
  UNKNOWN_NAME,
  type Value,
  valueOfText,
} from "./functions.ts";
import { isFormula, parseFormula, type Token } from "./parseFormula.ts";

/** How much work one shown cell may take, so that no formula freezes the page. One cell of a range counts as 1. */
const MOST_WORK = 6_000_000;
const TOKEN_WORK = 8;
/**
 * What it costs to calculate a cell again, counted as in `MOST_WORK`. Only cells that refer to each other in a cycle
 * need that, and the work may then double with every cell of the cycle.
 */
const REPEAT_WORK = 3000;
const LONG_CHAIN = 50_000;
const LONGEST_TEXT = 32_767;
/**
 * In a range of up to this many columns, every column is looked up in each row. In a wider one, only the cells that the
 * row really has are visited.
 */
const NARROW_RANGE = 64;

/** How long an operation over many cells, such as filtering, may spend on calculating formulas. */
const LONGEST_MS = 2000;

/**
 * The result of a formula that cannot be read or takes too much work. Its cell shows the formula's text instead, and so
 * does every cell that depends on it.
 */
const UNREADABLE = new FormulaError("");
class TooMuchWork extends Error {}

type Place = [ri: StoredRow, ci: number];
/**
 * The evaluation of one formula. It yields the place of each formula cell that it needs, and `#follow` hands it the
 * value. Recursion would overflow the call stack in a long chain of references.
 */
type Evaluation<Result = Value> = Generator<Place, Result, Value>;

interface Frame {
  key: number;
  evaluation: Evaluation;
  /**
   * Set when the evaluation has met cells that refer to each other in a cycle. The result then depends on the cell
   * where it began, so it is not kept for other cells.
   */
  metCycle: boolean;
}

const keyOf = ([ri, ci]: Place) => ri * 2 ** 20 + ci;

/** The results of a sheet's formulas, each calculated when it is first asked for. Valid until a cell changes. */
export class FormulaResults {
  readonly #rows: Rows;
  readonly #values = new Map<number, Value>();
  readonly #shown = new Map<number, string>();
  #work = 0;

  constructor(rows: Rows) {
    this.#rows = rows;
  }

  isFor(rows: Rows): boolean {
    return rows.cellStamp === this.#rows.cellStamp;
  }

  /**
   * For operations over many cells, such as sorting. After `LONGEST_MS`, formulas without a known result count as their
   * text, so that the page does not freeze.
   */
  inTime(): Results {
    const rows = this.#rows;
    const end = performance.now() + LONGEST_MS;
    return {
      len: rows.len,
      cellRender: (ri, ci) => {
        const text = rows.getText(ri, ci);
        const ready = readyText(text);
        if (ready !== undefined) return ready;
        return this.knows(ri, ci) || performance.now() < end ? this.cellRender(ri, ci) : text;
      },
    };
  }

  /** Whether the cell's result is known already, so that `cellRender` need not calculate it. */
  knows(ri: StoredRow, ci: number): boolean {
    return this.#shown.has(keyOf([ri, ci]));
  }

  /** What the cell shows: its formula's result, or else its text. */
  cellRender(ri: StoredRow, ci: number): string {
    const text = this.#rows.getText(ri, ci);
    const ready = readyText(text);
    if (ready !== undefined) return ready;
    const key = keyOf([ri, ci]);
    let shown = this.#shown.get(key);
    if (shown === undefined) {
      const value = this.#values.get(key) ?? this.#evaluate([ri, ci]);
      shown = value === UNREADABLE ? text : showValue(value);
      this.#shown.set(key, shown);
    }
    return shown;
  }

  #evaluate(place: Place): Value {
    this.#work = 0;
    const waiting: Frame[] = [];
    try {
      return this.#follow(place, waiting);
    } catch (error) {
      if (!(error instanceof TooMuchWork)) throw error;
      // The formula takes too much work. Mark its cell as unreadable, so that cells which depend on it do not try
      // again. In a very long chain of references, also mark the first cells that it refers to: each would take nearly
      // as much work, and they scroll into view next.
      const links =
        waiting.length > LONG_CHAIN ? waiting.slice(0, LONG_CHAIN / 10).map(({ key }) => key) : [];
      for (const key of [keyOf(place), ...links]) this.#values.set(key, UNREADABLE);
      return UNREADABLE;
    }
  }

  /**
   * Evaluates the cell at `start` and all formula cells that it needs. A reference to a cell whose own evaluation is
   * not finished yet closes a cycle, and counts as 0. Only `start` is evaluated a second time before a cycle through it
   * is noticed.
   */
  #follow(start: Place, waiting: Frame[]): Value {
    const open = (place: Place): Frame => ({
      key: keyOf(place),
      evaluation: this.#evaluateFormula(this.#rows.getText(...place)),
      metCycle: false,
    });
    const chain = new Set<number>();
    const inCycles = new Set<number>();
    let frame = open(start);
    let value: Value = null;
    for (;;) {
      const step: IteratorResult<Place, Value> = frame.evaluation.next(value);
      if (step.done) {
        value = step.value;
        if (frame.metCycle) inCycles.add(frame.key);
        else this.#values.set(frame.key, value);
      } else if (chain.has(keyOf(step.value))) {
        value = 0;
        frame.metCycle = true;
      } else {
        waiting.push(frame);
        frame = open(step.value);
        chain.add(frame.key);
        if (inCycles.has(frame.key)) this.#spend(REPEAT_WORK);
        continue;
      }
      const asking = waiting.pop();
      if (!asking) return value;
      chain.delete(frame.key);
      asking.metCycle ||= frame.metCycle;
      frame = asking;
    }
  }

  *#evaluateFormula(text: string): Evaluation {
    this.#spend(text.length);
    const tokens = parseFormula(text.slice(1));
    if (!tokens) return UNREADABLE;
    const stack: (Value | Arguments)[] = [];
    for (const token of tokens) {
      this.#spend(TOKEN_WORK);
      if (token.kind === "range") stack.push(yield* this.#readRange(token.range));
      else if (token.kind === "cell") stack.push(yield* this.#readCell(token.range));
      else stack.push(this.#apply(token, stack));
    }
    return stack[0] as Value;
  }

  /** The casts to `Value` are safe, because `parseFormula` accepts a range only as an argument of a call. */
  #apply(token: Token, stack: (Value | Arguments)[]): Value {
    if (token.kind === "value") return token.value;
    if (token.kind === "call") return this.#call(token.name, stack.splice(stack.length - token.count));
    const right = stack.pop() as Value;
    if (token.kind === "join") return this.#call("CONCAT", [stack.pop() as Value, right]);
    if (token.kind === "arithmetic") return calculate(token.operator, stack.pop() as Value, right);
    if (token.kind === "comparison") return compare(token.operator, stack.pop() as Value, right);
    return calculate("*", right, -1);
  }

  #call(name: string, given: (Value | Arguments)[]): Value {
    if (!isFunctionKey(name)) return UNKNOWN_NAME;
    const lists = given.map((each): Arguments => (isRange(each) ? each : { values: [each], empty: 0 }));
    const values = ([] as Value[]).concat(...lists.map((list) => list.values));
    if (name === "CONCAT") {
      const length = values.reduce(
        (all: number, each) => all + (typeof each === "string" ? each.length : 1),
        0,
      );
      if (length > LONGEST_TEXT) return UNREADABLE;
      this.#spend(length);
    }
    return functionsByKey[name]({ values, empty: lists.reduce((all, list) => all + list.empty, 0) });
  }

  *#readCell({ firstRow, firstCol }: CellRange): Evaluation {
    const place: Place = [storedRow(firstRow), firstCol];
    const known = this.#knownValue(place, this.#rows.getText(...place));
    return known === undefined ? yield place : known;
  }

  /** Returns the values of the filled cells, column after column, and only the number of the empty ones. */
  *#readRange(range: CellRange): Evaluation<Arguments> {
    const { firstRow, firstCol, lastCol, rowCount, colCount } = range;
    const narrow = colCount <= NARROW_RANGE && Array.from({ length: colCount }, (_, step) => firstCol + step);
    const columns: Value[][] = [];
    const lastRow = Math.min(range.lastRow, this.#rows.len - 1);
    for (let ri = firstRow; ri <= lastRow; ri++) {
      const cells = this.#rows.get(storedRow(ri))?.cells;
      const candidates = cells ? narrow || Object.keys(cells).map(Number) : [];
      this.#spend(candidates.length || 1);
      for (const ci of candidates) {
        const text = cells?.[ci]?.text;
        if (!text || ci < firstCol || ci > lastCol) continue;
        const place: Place = [storedRow(ri), ci];
        const known = this.#knownValue(place, text);
        columns[ci - firstCol] ??= [];
        columns[ci - firstCol]?.push(known === undefined ? yield place : known);
      }
    }
    const values = ([] as Value[]).concat(...Object.values(columns));
    return { values, empty: rowCount * colCount - values.length };
  }

  #knownValue(place: Place, text: string): Value | undefined {
    return isFormula(text) ? this.#values.get(keyOf(place)) : valueOfText(text);
  }

  #spend(work: number): void {
    this.#work += work;
    if (this.#work > MOST_WORK) throw new TooMuchWork();
  }
}

/**
 * The text that a cell shows when nothing has to be calculated; otherwise undefined. This includes formulas such as
 * ="0012". Exported lists are full of them, because they keep a spreadsheet program from turning 0012 into the number
 * 12.
 */
function readyText(text: string): string | undefined {
  return isFormula(text) ? /^="([^"]*)"$/.exec(text)?.[1] : text;
}

function isRange(given: Value | Arguments): given is Arguments {
  return typeof given === "object" && given !== null && "values" in given;
}
