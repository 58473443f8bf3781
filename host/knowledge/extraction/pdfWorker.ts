import { answerAside } from "../../../runtime/aside/runAside.ts";
import { openPdf } from "../../files/openPdf.ts";
import { type PlacedText, textOfPage } from "./pdfLines.ts";
import { cleanExtractedText, numberedSections } from "./sections.ts";

answerAside(async (data: Uint8Array, goesOn) => {
  const loading = openPdf(data);
  const document = await loading.promise;
  const texts: string[] = [];
  for (let number = 1; number <= document.numPages; number++) {
    const page = await document.getPage(number);
    const { items } = await page.getTextContent();
    const pieces = items.flatMap((item): PlacedText[] => {
      if (!("str" in item)) return [];
      const [, , slant = 0, size = 0, x = 0, y = 0] = item.transform as number[];
      return [{ text: item.str, x, y, width: item.width, size: Math.hypot(slant, size) || 1 }];
    });
    texts.push(textOfPage(pieces));
    page.cleanup();
    goesOn();
  }
  await loading.destroy();
  return cleanExtractedText(numberedSections(texts));
});
