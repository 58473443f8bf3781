import { createRequire } from "node:module";
import { dirname } from "node:path";
import { getDocument, VerbosityLevel } from "pdfjs-dist/legacy/build/pdf.mjs";
import { TimeSlices } from "../common/TimeSlices.ts";
import { withSlashes } from "../common/text.ts";
import { numberedSections } from "./sections.ts";

const library = withSlashes(dirname(createRequire(import.meta.url).resolve("pdfjs-dist/package.json")));

export async function extractPdf(bytes: Uint8Array): Promise<string> {
  const loading = getDocument({
    // The reader keeps what it is given.
    data: new Uint8Array(bytes),
    // Without the character maps a Chinese file whose font is not embedded has no text, and passes for a scan.
    cMapUrl: `${library}/cmaps/`,
    useSystemFonts: true,
    // Its warnings go to standard output, over which the host may be speaking a protocol.
    verbosity: VerbosityLevel.ERRORS,
  });
  try {
    const document = await loading.promise;
    const slices = new TimeSlices();
    const texts: string[] = [];
    for (let number = 1; number <= document.numPages; number++) {
      const page = await document.getPage(number);
      const { items } = await page.getTextContent();
      texts.push(items.flatMap((item) => ("str" in item && item.str.trim()) || []).join(" "));
      page.cleanup();
      if (slices.isOver) await slices.next();
    }
    return numberedSections(texts);
  } finally {
    await loading.destroy();
  }
}
