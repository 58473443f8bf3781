import { columnLetters, parseAddress } from "../../../shared/workbook/address.ts";
import { CellRange, type Dimension } from "../cells/CellRange.ts";
import type { Renumbering } from "../cells/Renumbering.ts";
import { ADDRESS, isFormula } from "./parseFormula.ts";

/**
 * Finds the cell references of a formula. Quoted texts are matched as well, so that an address inside them is skipped.
 * A name before "(" is a function and one before "!" a sheet, so neither counts.
 */
const REFERENCES = new RegExp(
  String.raw`"[^"]*"?|'[^']*'|(?<![\w.$])(${ADDRESS})(?::(${ADDRESS}))?(?![\w(!])`,
  "gi",
);
const LOST = "#REF!";

interface Corner {
  row: number;
  column: number;
  /** Marked with "$": it stays when the formula is copied. */
  fixed: Record<Dimension, boolean>;
}

function readCorner(address: string): Corner | undefined {
  const place = parseAddress(address);
  const fixed = { column: address.startsWith("$"), row: /\$\d/.test(address) };
  return place && { column: place[0], row: place[1], fixed };
}

function writeCorner({ row, column, fixed }: Corner): string {
  return `${fixed.column ? "$" : ""}${columnLetters(column)}${fixed.row ? "$" : ""}${row + 1}`;
}

function mapReferences(
  text: string,
  map: (corners: Corner[], onOtherSheet: boolean) => Corner[] | undefined,
): string {
  if (!isFormula(text)) return text;
  return text.replace(REFERENCES, (whole, from: string | undefined, to: string | undefined, at: number) => {
    const corners = [from, to].filter((address) => address !== undefined).map(readCorner);
    if (corners.length === 0 || !corners.every((corner) => corner !== undefined)) return whole;
    const mapped = map(corners, text[at - 1] === "!");
    return mapped?.every(({ row, column }) => row >= 0 && column >= 0)
      ? mapped.map(writeCorner).join(":")
      : LOST;
  });
}

/** The formula as it must read when its cell is copied so many rows down and columns to the right. */
export function shiftReferences(text: string, rows: number, columns: number): string {
  return mapReferences(text, (corners) =>
    corners.map(({ row, column, fixed }) => ({
      row: fixed.row ? row : row + rows,
      column: fixed.column ? column : column + columns,
      fixed,
    })),
  );
}

/** Adapts a formula to inserted, deleted or moved rows or columns, so that it still refers to the same cells. */
export function followReferences(text: string, dimension: Dimension, change: Renumbering): string {
  return mapReferences(text, (corners, onOtherSheet) => {
    if (onOtherSheet) return corners;
    const indexes = corners.map((corner) => corner[dimension]);
    const first = Math.min(...indexes);
    const span = change.span([first, Math.max(...indexes)]);
    return (
      span && corners.map((corner) => ({ ...corner, [dimension]: span[corner[dimension] === first ? 0 : 1] }))
    );
  });
}

export interface FoundReference {
  range: CellRange;
  textStart: number;
  textEnd: number;
}

/** The first reference of a formula. */
export function parseFormulaReference(text: string): FoundReference | undefined {
  const match = isFormula(text) ? [...text.matchAll(REFERENCES)].find(([, from]) => from) : undefined;
  const range = match && CellRange.parse(match[0]);
  return match && range && { range, textStart: match.index, textEnd: match.index + match[0].length };
}
