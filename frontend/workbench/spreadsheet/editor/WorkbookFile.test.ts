import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { OfficePackage } from "../../../../shared/workbook/OfficePackage.ts";
import { withoutCells } from "./cellTables.ts";
import type { EditedWorkbook } from "./findEdits.ts";
import { WorkbookFile } from "./WorkbookFile.ts";

const sample = join(import.meta.dirname, "../../../../shared/workbook/samples/full.xlsx");

test("whatever was sent when the user's work was kept is in the next save, and stays in the one after", async () => {
  const file = await WorkbookFile.load(readFileSync(sample));
  const quantityIn = (row: number, v: number): EditedWorkbook => {
    const content = withoutCells(file.snapshot);
    const cells = file.snapshot.sheets[0]?.cellData?.[row];
    Object.assign(content.sheets[0] ?? {}, { cellData: { [row]: { ...cells, 2: { v, t: 2 } } } });
    return { content, isComputed: false, arrays: {} };
  };
  const quantities = async ({ bytes = new Uint8Array() }: { bytes?: Uint8Array }) => {
    const sheet = await (await OfficePackage.open(bytes)).text("xl/worksheets/sheet1.xml");
    return [2, 3, 4, 5].map((row) => new RegExp(`r="C${row}"[^>]*><v>(\\d+)`).exec(sheet)?.[1]).join();
  };
  file.show(withoutCells(file.snapshot));

  expect(await quantities(await file.copy(quantityIn(1, 11)))).toMatch(/^11,/);
  expect(await quantities(await file.save(quantityIn(2, 22)))).toMatch(/^11,22,/);
  // The user goes on while he is asked whether to write over the file.
  expect(await quantities(await file.copy(quantityIn(3, 33)))).toMatch(/^11,22,33,/);
  file.noteSaved();
  expect(await quantities(await file.save(quantityIn(4, 44)))).toBe("11,22,33,44");
});
