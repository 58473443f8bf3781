import type { DefinedName, Table } from "./readWorkbook.ts";
import { type Area, cellsIn, contains, referencesOf } from "./references.ts";

export interface CellPlace {
  sheet: string;
  row: number;
  column: number;
}

export interface FormulaCell extends CellPlace {
  /** The formula without its "=". */
  formula: string;
  /** For an array formula, the range that it fills. */
  fills?: Area;
}

interface SheetOfTables {
  name: string;
  tables: Table[];
}

/** Functions that may read any cell of the workbook, since they compute its address. */
const READS_ANYWHERE = /\b(INDIRECT|OFFSET)\s*\(/i;

/** Tells which formulas can have another result after a change. It may name too many, never too few. */
export class Dependents<Formula extends FormulaCell> {
  readonly #names: DefinedName[];
  readonly #sheets: SheetOfTables[];
  /** Formulas by the area that they read, since many often read the same one. */
  readonly #readers = new Map<string, { sheet: string; area: Area; formulas: Formula[] }>();
  readonly #cellReaders = new Map<string, Formula[]>();
  readonly #readersOfAll: Formula[] = [];

  constructor(
    formulas: Iterable<Formula>,
    { names, sheets }: { names: DefinedName[]; sheets: SheetOfTables[] },
  ) {
    this.#names = names;
    this.#sheets = sheets;
    for (const formula of formulas) this.#add(formula, formula.formula, 0);
  }

  of(changed: Iterable<CellPlace & { fills?: Area }>): Set<Formula> {
    const waiting = [...changed].flatMap(placesOf);
    const found = new Set(waiting.length > 0 ? this.#readersOfAll : []);
    for (const formula of found) waiting.push(...placesOf(formula));
    const areas = new Set(this.#readers.values());
    for (let place = waiting.pop(); place; place = waiting.pop()) {
      const { sheet, row, column } = place;
      const readers = [...(this.#cellReaders.get(keyOf(sheet, row, column)) ?? [])];
      for (const area of areas) {
        if (area.sheet !== sheet || !contains(area.area, row, column)) continue;
        areas.delete(area);
        readers.push(...area.formulas);
      }
      for (const reader of readers) {
        if (found.has(reader)) continue;
        found.add(reader);
        waiting.push(...placesOf(reader));
      }
    }
    return found;
  }

  #add(reader: Formula, formula: string, depth: number): void {
    if (READS_ANYWHERE.test(formula)) this.#readersOfAll.push(reader);
    for (const { sheet = reader.sheet, ...area } of referencesOf(formula)) {
      const isSpan = sheet.includes(":");
      for (const each of isSpan ? this.#sheets : [{ name: sheet }]) this.#read(reader, each.name, area);
    }
    const lowered = formula.toLowerCase();
    for (const { name, tables } of this.#sheets) {
      for (const { hasTotals, ...table } of tables) {
        if (!lowered.includes(table.name.toLowerCase())) continue;
        const isWhole = !hasTotals || /#(totals|all)/.test(lowered);
        this.#read(reader, name, isWhole ? table : { ...table, bottom: table.bottom - 1 });
      }
    }
    // A name can stand for a formula with further names. The depth is limited, because names may refer to each other in
    // a circle.
    for (const { name, formula } of depth < 8 ? this.#names : []) {
      if (lowered.includes(name.toLowerCase())) this.#add(reader, formula, depth + 1);
    }
  }

  #read(reader: Formula, sheetName: string, { top, left, bottom, right }: Area): void {
    const sheet = this.#sheets.find(({ name }) => name.toLowerCase() === sheetName.toLowerCase())?.name;
    if (sheet === undefined) return;
    if (top === bottom && left === right) {
      const key = keyOf(sheet, top, left);
      const readers = this.#cellReaders.get(key);
      if (readers) readers.push(reader);
      else this.#cellReaders.set(key, [reader]);
      return;
    }
    const key = `${sheet}!${top}:${left}:${bottom}:${right}`;
    const readers = this.#readers.get(key);
    if (readers) readers.formulas.push(reader);
    else this.#readers.set(key, { sheet, area: { top, left, bottom, right }, formulas: [reader] });
  }
}

function placesOf({ sheet, row, column, fills }: CellPlace & { fills?: Area }): CellPlace[] {
  return fills ? [...cellsIn(fills)].map((cell) => ({ sheet, ...cell })) : [{ sheet, row, column }];
}

const keyOf = (sheet: string, row: number, column: number) => `${sheet}!${row}:${column}`;
