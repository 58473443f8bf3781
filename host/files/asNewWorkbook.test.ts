import { expect, test } from "vitest";
import { OfficePackage } from "../../shared/workbook/OfficePackage.ts";
import { asNewWorkbook } from "./asNewWorkbook.ts";

test("an address of two lines has no other signs in a new workbook", async () => {
  const cell = '<Cell><Data ss:Type="String">Weg 1\r\n53111 Bonn</Data></Cell>';
  const old = `<?xml version="1.0"?><Workbook><Worksheet ss:Name="A"><Table><Row>${cell}</Row></Table></Worksheet></Workbook>`;
  const parts = await OfficePackage.open(asNewWorkbook(Buffer.from(old)));
  expect(await parts.text("xl/worksheets/sheet1.xml")).toContain(">Weg 1\n53111 Bonn<");
});
