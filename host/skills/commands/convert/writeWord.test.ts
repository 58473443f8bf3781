import { expect, test } from "vitest";
import { OfficePackage } from "../../../../shared/workbook/OfficePackage.ts";
import { writeWord } from "./writeWord.ts";

const BODY = "word/document.xml";

test("the text stands before the settings of a letterhead, also where these hold former ones", async () => {
  const parts = await OfficePackage.open(await writeWord("<p>Lumo GmbH</p>"));
  const body = await parts.text(BODY);
  const former = '<w:sectPrChange w:id="1" w:author="Anna"><w:sectPr/></w:sectPrChange></w:sectPr>';
  const letterhead = await parts.with(new Map([[BODY, body.replace("</w:sectPr>", former)]]));
  const written = await OfficePackage.open(await writeWord("<p>Dear Anna</p>", letterhead));
  expect(await written.text(BODY)).toMatch(
    /Lumo GmbH.*Dear Anna.*<w:sectPr>.*<w:sectPrChange [^>]*><w:sectPr\/>/s,
  );
});
