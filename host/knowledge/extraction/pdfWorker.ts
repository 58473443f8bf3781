import { answerAside } from "../../../runtime/aside/runAside.ts";
import { openPdf } from "../../files/openPdf.ts";
import { type PlacedText, textOfPages } from "./pdfLines.ts";
import { fieldsOf, textsOn } from "./pdfTexts.ts";
import { cleanExtractedText, numberedSections } from "./sections.ts";

answerAside(async (data: Uint8Array, goesOn) => {
  const loading = openPdf(data);
  const document = await loading.promise;
  const fields = await fieldsOf(document);
  const { info } = await document.getMetadata();
  const isByCalc = Object(info).Creator === "Calc";
  const pages: PlacedText[][] = [];
  for (let number = 1; number <= document.numPages; number++) {
    const page = await document.getPage(number);
    const texts = await textsOn(page, fields);
    pages.push(isByCalc ? inRows(texts) : texts);
    page.cleanup();
    goesOn();
  }
  await loading.destroy();
  const texts = textOfPages(pages);
  const isScan = texts.every((text) => text === "");
  const empty = isScan ? "" : "（没有文字：空白页或扫描件）";
  return cleanExtractedText(numberedSections(texts.map((text) => text || empty)));
});

/**
 * Sorts the texts by rows. LibreOffice Calc writes cells with several lines, or with Chinese beside other letters,
 * after all other cells.
 */
function inRows(texts: PlacedText[]): PlacedText[] {
  const rows: PlacedText[][] = [];
  for (const text of texts.sort((one, other) => other.y - one.y)) {
    const row = rows.at(-1);
    if (row?.[0] && row[0].y - text.y < 0.5 * text.size) row.push(text);
    else rows.push([text]);
  }
  return rows.flatMap((row) => row.sort((one, other) => one.x - other.x));
}
