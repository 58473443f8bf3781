import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { OfficePackage } from "./OfficePackage.ts";
import { patchWorkbook } from "./patchWorkbook.ts";
import { readWorkbook } from "./readWorkbook.ts";

test("the list of formulas goes with a new formula, also where it is the last part of all", async () => {
  const sample = await OfficePackage.open(readFileSync(join(import.meta.dirname, "samples/prices.xlsx")));
  const list = "xl/_rels/workbook.xml.rels";
  const before = await sample.text(list);
  const entry = '<Relationship Id="last" Type="http://a/calcChain" Target="calcChain.xml"/>';
  const listed = before.replace("</Relationships>", `${entry}</Relationships>`);
  const { parts, sheets } = await readWorkbook(await sample.with(new Map([[list, listed]])));
  const edits = new Map([[sheets[0]?.part ?? "", [{ row: 50, column: 0, formula: "A1" }]]]);
  const saved = await readWorkbook(await patchWorkbook(parts, edits));
  expect(await saved.parts.text(list)).toBe(before);
});
