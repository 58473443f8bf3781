import { answerAside } from "../../../runtime/aside/runAside.ts";
import { openPdf } from "../../files/openPdf.ts";
import { type PlacedText, textOfPages } from "./pdfLines.ts";
import { fieldsOf, textsOn } from "./pdfTexts.ts";
import { cleanExtractedText, numberedSections } from "./sections.ts";

answerAside(async (data: Uint8Array, goesOn) => {
  const loading = openPdf(data);
  const document = await loading.promise;
  const fields = await fieldsOf(document);
  const pages: PlacedText[][] = [];
  for (let number = 1; number <= document.numPages; number++) {
    const page = await document.getPage(number);
    pages.push(await textsOn(page, fields));
    page.cleanup();
    goesOn();
  }
  await loading.destroy();
  const texts = textOfPages(pages);
  const isScan = texts.every((text) => text === "");
  const empty = isScan ? "" : "（没有文字：空白页或扫描件）";
  return cleanExtractedText(numberedSections(texts.map((text) => text || empty)));
});
