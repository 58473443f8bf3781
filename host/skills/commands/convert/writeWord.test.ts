import { expect, test } from "vitest";
import { changesOf, ORDINARY_TABLE, ORDINARY_TEXTS } from "../../../../e2e/support/ordinaryTexts.ts";
import { OfficePackage } from "../../../../shared/workbook/OfficePackage.ts";
import { escapeXml } from "../../../../shared/workbook/xml.ts";
import { changeTexts } from "../changeTexts.ts";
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

test("ordinary texts and rows stand in a new document as the page has them, and stay when it is a letterhead", async () => {
  const written = (text: string, tag: string) =>
    `<${tag}>${escapeXml(text).replaceAll("\n", "<br>")}</${tag}>`;
  const rows = ORDINARY_TABLE.map((row) => `<tr>${row.map((text) => written(text, "td")).join("")}</tr>`);
  const page = `${ORDINARY_TEXTS.map((text) => written(text, "p")).join("")}<table>${rows.join("")}</table>`;
  const { lines } = await changeTexts(await writeWord(page, await writeWord(page)), {});
  const once = lines.slice(0, lines.length / 2);
  expect(lines).toEqual([...once, ...once]);
  // Pages have no more than one blank.
  expect(changesOf(once)).toEqual({
    "two  blanks": "two blanks",
    "a\ttab": "a tab",
    "    four blanks": "four blanks",
  });
  expect(once.slice(ORDINARY_TEXTS.length)).toEqual(ORDINARY_TABLE.map((row) => row.join("\t")));
});
