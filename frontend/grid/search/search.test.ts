import { expect, test } from "vitest";
import { sheetOf } from "../../../e2e/grid/support/sheets.ts";
import { findAllInSheets, findNextMatch, type Match, replaceAllInSheets } from "./findReplace.ts";
import { parseSpreadsheetLink } from "./spreadsheetLink.ts";

const sheets = () => [sheetOf([["abc", "1+1"], ["a.B"]]), sheetOf([["banana"]])];
const named = (match: Match | undefined) => match && `${match.sheetIndex}:${match.ri},${match.ci}`;

test.each([
  ["B", {}, 0, "0:0,0 0:1,0"],
  ["B", { matchCase: true }, 0, "0:1,0"],
  ["B", {}, 9, "1:0,0"],
  ["b", { allSheets: true }, 1, "0:0,0 0:1,0 1:0,0"],
  ["ab", { wholeCell: true }, 0, ""],
  ["ABC", { wholeCell: true }, 0, "0:0,0"],
  ["1+1", {}, 0, "0:0,1"],
  [".", {}, 0, "0:1,0"],
  ["", {}, 0, ""],
])("%j with %j on sheet %i finds %j", (query, options, active, expected) => {
  expect(findAllInSheets(sheets(), query, options, active).map(named).join(" ")).toBe(expected);
});

test("stepping wraps around, and from elsewhere begins at either end", () => {
  const step = (sheetIndex: number, ci: number, backward: boolean) =>
    named(findNextMatch(sheets(), "b", { sheetIndex, ri: 0, ci }, { allSheets: true }, 0, backward));
  expect([step(0, 0, false), step(1, 0, false), step(0, 0, true)]).toEqual(["0:1,0", "0:0,0", "1:0,0"]);
  expect([step(0, 5, false), step(0, 5, true)]).toEqual(["0:0,0", "1:0,0"]);
});

test("a replacement is written as typed, and leaves the rows that it was handed as they were", () => {
  const records = sheets();
  const shared = records[1]?.rows[0];
  expect(replaceAllInSheets(records, "A", "$&", {}, 1)).toHaveLength(1);
  expect([records[1]?.rows[0]?.cells[0]?.text, shared?.cells[0]?.text]).toEqual(["b$&n$&n$&", "banana"]);
});

test.each([
  ["#'Q1 Sales'!b12", { sheetName: "Q1 Sales", cell: "B12" }],
  ["Data!C3", { sheetName: "Data", cell: "C3" }],
  [" HTTPS://example.com/a!B1 ", { address: "HTTPS://example.com/a!B1" }],
  ["Data!C3:D4", { address: "Data!C3:D4" }],
])("the link %j leads to %j", (link, target) => {
  expect(parseSpreadsheetLink(link)).toMatchObject(target);
});
