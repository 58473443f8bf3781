import { expect, test } from "vitest";
import { OfficePackage } from "../../../../shared/workbook/OfficePackage.ts";
import { textOfDocx } from "../../../knowledge/extraction/wordAndSlides.ts";
import { writeWord } from "./writeWord.ts";

test("the text stands below what a letterhead says, also where its margins were changed with tracking", async () => {
  const parts = await OfficePackage.open(await writeWord("<p>Lumo GmbH</p>"));
  const body = await parts.text("word/document.xml");
  const former = '<w:sectPrChange w:id="1" w:author="Anna"><w:sectPr/></w:sectPrChange></w:sectPr>';
  const tracked = body.replace(/<\/w:sectPr>(?=<\/w:body>)/, former);
  expect(tracked).not.toBe(body);
  const letterhead = await parts.with(new Map([["word/document.xml", tracked]]));
  expect(await textOfDocx(await writeWord("<p>Dear Anna</p>", letterhead), () => {})).toMatch(
    /^Lumo GmbH\n+Dear Anna/,
  );
});
