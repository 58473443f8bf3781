/*
 * Checks what formula cells show and how references in a formula's text are rewritten. Most tests
 * build a `SheetModel` from rows of texts and read one cell through its formula results, so
 * parsing, evaluation and display run together. The last two call the functions for references
 * directly, without a model.
 */
import { expect, test } from "vitest";
import { sheetOf } from "../../../e2e/grid/support/sheets.ts";
import { storedRow } from "../cells/address.ts";
import { deletion, insertion, movement, type Renumbering } from "../cells/Renumbering.ts";
import { SheetModel } from "../model/SheetModel.ts";
import { canComputeFormula } from "./parseFormula.ts";
import { followReferences, shiftReferences } from "./references.ts";

const modelOf = (lines: string[][]) => new SheetModel().setData(sheetOf(lines));
const shown = (model: SheetModel, ri = 0, ci = 0) => model.formulas.cellRender(storedRow(ri), ci);
const column = (count: number, text: (row: number) => string) =>
  Array.from({ length: count }, (_, ri) => [text(ri + 1)]);

/**
 * C1 is an error to pass on. C2 cannot be read, because the parser knows no "^".
 */
const CELLS = [
  ["1", "yes", "=1/0"],
  ["2", "ab", "=A1^2"],
  ["3", "cd"],
];

test.each([
  ["=1+2*3", "7"],
  ["=(1+2)*3", "9"],
  ["=10-4-3", "3"],
  ["=2*-3", "-6"],
  ["=-A2+1", "-1"],
  ["=0.1+0.2", "0.3"],
  ["=100.1-100", "0.1"],
  ["=1/3", "0.333333333333333"],
  ["=A9+1", "1"],
  ["= sum( 1, 2 )", "3"],
  ["=SUM(A1)", "1"],
  ["=SUM($A$1:A$3,A1*10,MAX(A1:A3,-1))/2", "9.5"],
  ["=SUM(A1:B3)", "6"],
  ["=AVERAGE(A1:A4)", "1.5"],
  ["=MIN(A1:A4)", "0"],
  ['=IF(A3>2,"big","small")', "big"],
  ['=IF(B1="yes",1,0)', "1"],
  ["=IF(A1>-1,A1+1,1/0)", "2"],
  ["=AND(A1<=1,OR(A9,A2==2))", "true"],
  ['=CONCAT(B2,"-",A9,B3)', "ab-cd"],
  ["=CONCAT(A2:B3)", "23abcd"],
  ['=B2&" x "&A1+1&A9', "ab x 2"],
  ['=IF(A1&"0"=10,B1,B2)', "yes"],
  ['="to the end', "to the end"],
  ["=A1/A9", "#DIV/0!"],
  ["=SUM(C1,1)", "#DIV/0!"],
  ["=B1*2", "#VALUE!"],
  ["=FOO(1,2)", "#NAME?"],
])("%s shows %s", (formula, result) => {
  // The formula goes into D5, below an empty row, so A4 and A9 count as empty: AVERAGE(A1:A4) is 6
  // / 4 = 1.5.
  expect(shown(modelOf([...CELLS, [], ["", "", "", formula]]), 4, 3)).toBe(result);
  // An error such as #DIV/0! is still a computed result; only an unknown function makes the
  // formula one that the grid cannot compute.
  expect(canComputeFormula(formula)).toBe(result !== "#NAME?");
});

// Comparisons and ranges are accepted only inside a call, so "=A1>0" and "=A1:A3" fail while
// "=IF(A1>-1,…)" works.
test.each([
  "=",
  "=()",
  "=1+",
  "=(1",
  "=1 2",
  "=50%",
  "=A1>0",
  "=IF(A1<>1,1,0)",
  "=A1:A3",
  "=SUM(A1:A3+1)",
  "=Data!A1",
  "=SUM(A:A)",
  "=A0",
])("%s shows its own text, never a number", (formula) => {
  expect(shown(modelOf([...CELLS, [formula]]), 3)).toBe(formula);
  expect(canComputeFormula(formula)).toBe(false);
});

test("a total over a formula that cannot be read is not given without it", () => {
  expect(shown(modelOf([...CELLS, ["=SUM(C2:C3,A1)"]]), 3)).toBe("=SUM(C2:C3,A1)");
});

test("a total takes in amounts with separators and signs, which are passed on as they stand", () => {
  const prices = [["1,250.00"], ["60.00"], ["$5,000.00"], ["1800"]];
  // The heading is passed over: 1250 + 60 + 5000 + 1800 = 8110. A8 multiplies 1250 by the 13% in
  // A9.
  const model = modelOf([["Price"], ...prices, ["=SUM(A1:A5)"], ["=A2*10%"], ["=A2*A9"], ["13%"], ["=A2"]]);
  expect([5, 7, 9].map((ri) => shown(model, ri))).toEqual(["8110", "162.5", "1,250.00"]);
});

// Shown first, A1 asks B1, which asks A1 again and gets 0: B1 is 1 and A1 is 2. That 1 is not
// kept, so B1 starts its own round and also shows 2.
test("a cycle gives 0 where it closes, whichever of its cells is shown first", () => {
  const model = modelOf([["=B1+1", "=A1+1", "=C1+1"]]);
  expect([0, 1, 2].map((ci) => shown(model, 0, ci))).toEqual(["2", "2", "1"]);
});

test("results follow a changed cell and its undoing", () => {
  const model = modelOf([["=B1*2", "=C1", "4"]]);
  // This first reading stores results, which must not outlive the change below.
  expect(shown(model)).toBe("8");
  model.setCellText(0, 2, "5", "finished");
  expect(shown(model)).toBe("10");
  model.undo();
  expect(shown(model)).toBe("8");
});

// Each case would overflow the stack or run far too long if done naively. Sixty doublings are
// quick because each cell's value is kept; in a cycle it is not, so the work limit stops them. The
// doubled text passes 32,767 characters at its 15th doubling, and the cells above it become
// unreadable too.
test.each([
  ["the largest range", [["=SUM(A2:XFD1048576)"], ["1", "2"], ["=A2+B2"]], "6"],
  ["a chain of 20,000", column(20_001, (row) => (row > 20_000 ? "0" : `=A${row + 1}+1`)), "20000"],
  [
    "60 doublings",
    column(61, (row) => (row > 60 ? "1" : `=A${row + 1}+A${row + 1}`)),
    String(Number((2 ** 60).toPrecision(15))),
  ],
  ["60 doublings in a cycle", column(60, (row) => `=A${(row % 60) + 1}+A${(row % 60) + 1}`), "=A2+A2"],
  [
    "a text doubled 60 times",
    column(61, (row) => (row > 60 ? "x" : `=CONCAT(A${row + 1},A${row + 1})`)),
    "=CONCAT(A2,A2)",
  ],
  ["10,000 parentheses", [[`=${"(".repeat(10_000)}1${")".repeat(10_000)}`]], "1"],
  ["100,000 prices", column(100_001, (row) => (row > 1 ? "0.01" : "=SUM(A2:A100001)")), "1000"],
])("%s comes to an end", (_, lines, result) => {
  expect(shown(modelOf(lines))).toBe(result);
});

// LOG10 looks like an address but is a function's name, Data!A4 belongs to another sheet, and "A4"
// is a text, so none of them may change.
test.each([
  ["an insertion", insertion(2, 2), '=SUM(A1:A7)+$B$5+LOG10(A2)+Data!A4+"A4"'],
  ["a deletion", deletion([2, 4]), '=SUM(A1:A3)+#REF!+LOG10(A2)+Data!A4+"A4"'],
  ["a move inside the range", movement([2, 2], 0), '=SUM(A1:A5)+$B$1+LOG10(A3)+Data!A4+"A4"'],
  ["a move out of the range", movement([1, 1], 9), '=SUM(A1:A4)+$B$2+LOG10(A9)+Data!A4+"A4"'],
])("references follow %s", (_, change, expected) => {
  expect(followReferences('=SUM(A1:A5)+$B$3+LOG10(A2)+Data!A4+"A4"', "row", change as Renumbering)).toBe(
    expected,
  );
});

test("a copy shifts what has no dollar sign", () => {
  expect(shiftReferences("=a2+$A2+A$2+SUM($B$1:Z3)", 1, 1)).toBe("=B3+$A3+B$2+SUM($B$1:AA4)");
  // One row up, A1 would leave the sheet.
  expect(shiftReferences("=A1+B2", -1, 0)).toBe("=#REF!+B1");
});
