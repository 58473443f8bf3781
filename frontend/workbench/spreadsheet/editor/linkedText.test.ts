import { utils, write } from "@e965/xlsx";
import type { ICellData } from "@univerjs/core";
import { expect, test } from "vitest";
import { ExcelWorkbookAdapter } from "./ExcelWorkbookAdapter.ts";
import { hasOtherChanges } from "./hasOtherChanges.ts";
import type { Snapshot } from "./toEditorSnapshot.ts";

const urlOf = (cell?: ICellData) => cell?.p?.body?.customRanges?.[0]?.properties?.url;

test("a cell's link leads where the file says, and stays there when its text is edited", async () => {
  const sheet = utils.aoa_to_sheet([["Terms"], ["Our\nprices"], [5]]);
  const links = ["https://shop.example/#terms", "#'Price list'!B3", "https://shop.example/5"];
  for (const [row, Target] of links.entries()) sheet[`A${row + 1}`].l = { Target };
  const book = { SheetNames: ["Offer", "Price list"], Sheets: { Offer: sheet, "Price list": {} } };
  const adapter = await ExcelWorkbookAdapter.load(write(book, { type: "buffer" }));
  const cellsOf = ({ sheets }: Snapshot) =>
    sheets["0"]?.cellData as Record<number, Record<number, ICellData>>;
  const cells = cellsOf(adapter.snapshot);
  // A number stays one, or the formulas that use it would fail.
  expect([0, 1, 2].map((row) => urlOf(cells[row]?.[0]))).toEqual([links[0], "#gid=1&range=B3", undefined]);

  const edited = structuredClone(adapter.snapshot);
  const type = (row: number, v: string) => Object.assign(cellsOf(edited)[row]?.[0] ?? {}, { v, p: null });
  type(1, "Prices");
  expect(hasOtherChanges(adapter.snapshot, edited)).toBe(false);
  const saved = await adapter.save({ content: edited, isComputed: true, arrays: {} });
  const next = await ExcelWorkbookAdapter.load(saved?.bytes as Uint8Array);
  expect(cellsOf(next.snapshot)[1]?.[0]).toMatchObject({
    v: "Prices",
    p: { body: { dataStream: "Prices\r\n" } },
  });

  type(0, "Terms");
  expect(hasOtherChanges(adapter.snapshot, edited)).toBe(true);
});
