import { expect, test } from "vitest";
import { plainResult } from "./plainResult.ts";

const CELLS: Record<string, string | number | boolean> = {
  A1: 3,
  A2: 0.1,
  A3: "x",
  A4: true,
  B1: 19.995,
  C1: 1.005,
};
const read = (sheet: string, row: number, column: number) =>
  sheet === "Q'1" ? 7 : CELLS[`${"ABC"[column]}${row + 1}`];

test.each([
  ["A1+A2*2", 3.2],
  ["-(A1-10)/2*10%", 0.35],
  ["SUM($A$1:A4,B9,2)", 5.1],
  ["average(A1:A3)", 1.55],
  ["MAX(A3:A4)", 0],
  ["ROUND(C1,2)", 1.01],
  ["ROUND(-B1*100,-1)", -2000],
  ["'Q''1'!A1*A9", 0],
  ["1E2+.5", 100.5],
])("=%s is %d", (formula, result) => {
  expect(plainResult(formula, "Here", read)).toBe(result);
});

test.each([
  "A3*2",
  "A4+1",
  "A1/A9",
  "A1:A2",
  "A1^2",
  "SUM(A1",
  "VLOOKUP(A1,A1:B2,2)",
  "Rate*A1",
  "A1&A2",
  "-A1^2",
  "",
])("=%s is left to a program that knows all functions", (formula) => {
  expect(() => plainResult(formula, "Here", read)).toThrow();
});
