import type { ICellData } from "@univerjs/core";
import { expect, test } from "vitest";
import type { CellEdit } from "../../../../shared/workbook/patchSheet.ts";
import { findEdits, type WorkbookOutline } from "./findEdits.ts";
import type { Snapshot } from "./toEditorSnapshot.ts";

const workbook: WorkbookOutline = {
  date1904: false,
  names: [{ name: "Rate", formula: "Rates!$A$1" }],
  sheets: [
    { name: "Orders", part: "orders", tables: [], locked: [], hiddenRows: [] },
    {
      name: "Rates",
      part: "rates",
      tables: [
        {
          name: "Stock",
          top: 4,
          left: 0,
          bottom: 6,
          right: 0,
          columns: ["Pieces"],
          hasHeader: true,
          hasTotals: false,
        },
      ],
      locked: [{ top: 4, left: 0, bottom: 4, right: 0, reason: "table" }],
      hiddenRows: [],
    },
  ],
};

type Cells = Record<string, ICellData>;

/** Each sheet's cells by their columns, all in the first row, or by "column:row". */
function snapshot(...sheets: Cells[]): Snapshot {
  const toData = (cells: Cells) => {
    const rows: Record<number, Record<number, ICellData>> = {};
    for (const [place, cell] of Object.entries(cells)) {
      const [column = 0, row = 0] = place.split(":").map(Number);
      rows[row] = { ...rows[row], [column]: cell };
    }
    return { cellData: rows };
  };
  return {
    styles: { day: { n: { pattern: "yyyy-m-d" } } },
    sheets: Object.fromEntries(sheets.map((cells, at) => [at, toData(cells)])),
  } as unknown as Snapshot;
}

const byColumn = (edits: CellEdit[] = []) =>
  Object.fromEntries(edits.map(({ column, row, ...edit }) => [column, edit]));

const edited = (content: Snapshot) => ({ content, isComputed: true, arrays: {} });

const formula = (f: string, v: string | number): ICellData => ({ f, v, t: typeof v === "number" ? 2 : 1 });

test("only what depends on a change gets a new result, and none that the editor cannot know", () => {
  const base = snapshot(
    {
      0: { v: 1, t: 2 },
      1: formula("=A1*Rate", 7),
      2: formula("=SUM(A1:B1)", 8),
      3: formula("=IFERROR(NEWEST(A1),0)", 5),
      4: formula("=D1+1", 6),
      5: formula("=TODAY()", 46_000),
      6: formula("=SUM(Stock[Pieces])", 3),
      7: formula("=NEWEST(A1)", 5),
      8: formula("=IFERROR(H1,0)", 5),
    },
    { 0: { v: 7, t: 2 }, "0:4": { v: "Pieces", t: 1 }, "0:5": { v: 3, t: 2 } },
  );
  const current = structuredClone(base);
  const [orders, rates] = Object.values(current.sheets).map(({ cellData }) => cellData);
  const set = (cells: typeof orders, row: number, column: number, cell: ICellData) =>
    Object.assign(cells?.[row] ?? {}, { [column]: cell });
  set(orders, 0, 0, { v: 2, t: 2 });
  set(orders, 0, 1, formula("=A1*Rate", 14));
  set(orders, 0, 2, formula("=SUM(A1:B1)", 16));
  set(orders, 0, 5, formula("=TODAY()", 46_001));
  set(orders, 0, 7, formula("=NEWEST(A1)", "#NAME?"));
  set(orders, 0, 8, formula("=IFERROR(H1,0)", 0));
  set(orders, 0, 9, { v: 46_143, t: 2, s: "day" });
  set(orders, 0, 10, formula("=A1*1,19", "#VALUE!"));
  set(rates, 4, 0, { v: "Amount", t: 1 });

  const edits = findEdits(workbook, base, edited(current));
  expect([...edits.keys()]).toEqual(["orders"]);
  expect(byColumn(edits.get("orders"))).toEqual({
    0: { value: 2 },
    1: { keepsFormula: true, value: 14 },
    2: { keepsFormula: true, value: 16 },
    7: { keepsFormula: true },
    8: { keepsFormula: true },
    9: { value: 46_143, numberFormat: "yyyy-m-d" },
    // As a formula Excel would call the file damaged.
    10: { value: "=A1*1,19" },
  });
  expect(findEdits(workbook, base, edited(structuredClone(base))).size).toBe(0);
});

test("a change reaches formulas through names, tables and other sheets, and newer functions get their mark", () => {
  const base = snapshot(
    { 0: formula("=Rate*2", 2), 1: formula("=SUM(Stock[Pieces])", 3), 2: formula('=INDIRECT("A"&1)', 2) },
    { 0: { v: 1, t: 2 }, "0:5": { v: 3, t: 2 } },
  );
  const current = snapshot(
    {
      0: formula("=Rate*2", 10),
      1: formula("=SUM(Stock[Pieces])", 4),
      2: formula('=INDIRECT("A"&1)', 10),
      3: formula('=XLOOKUP("IFS(",A1:A9,B1:B9)', "found"),
      4: formula("=Stock[[#This Row],[Pieces '[kg'] net]]*2", 8),
    },
    { 0: { v: 5, t: 2 }, "0:5": { v: 4, t: 2 } },
  );
  expect(byColumn(findEdits(workbook, base, edited(current)).get("orders"))).toEqual({
    0: { keepsFormula: true, value: 10 },
    1: { keepsFormula: true, value: 4 },
    2: { keepsFormula: true, value: 10 },
    3: { formula: '_xlfn.XLOOKUP("IFS(",A1:A9,B1:B9)', value: "found" },
    4: { formula: "Stock[[#This Row],[Pieces '[kg'] net]]*2", value: 8 },
  });
});
