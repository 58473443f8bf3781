import { createRequire } from "node:module";
import { dirname } from "node:path";
import { getDocument, VerbosityLevel } from "pdfjs-dist/legacy/build/pdf.mjs";
import { answerAside } from "../../../runtime/aside/runAside.ts";
import { withSlashes } from "../common/text.ts";
import { type PlacedText, textOfPage } from "./pdfLines.ts";
import { cleanExtractedText, numberedSections } from "./sections.ts";

const library = withSlashes(dirname(createRequire(import.meta.url).resolve("pdfjs-dist/package.json")));

answerAside(async (data: Uint8Array, goesOn) => {
  const loading = getDocument({
    data,
    // Without the character maps a Chinese file whose font is not embedded has no text, and passes for a scan.
    cMapUrl: `${library}/cmaps/`,
    useSystemFonts: true,
    // Its warnings go to standard output, over which the host may be speaking a protocol.
    verbosity: VerbosityLevel.ERRORS,
  });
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
