import { createRequire } from "node:module";
import { dirname } from "node:path";
import { getDocument, VerbosityLevel } from "pdfjs-dist/legacy/build/pdf.mjs";

const library = dirname(createRequire(import.meta.url).resolve("pdfjs-dist/package.json")).replaceAll(
  "\\",
  "/",
);

export function openPdf(data: Uint8Array) {
  return getDocument({
    data,
    // Character maps. Without them, a Chinese PDF that does not contain its fonts would seem to have no text, and count
    // as scanned.
    cMapUrl: `${library}/cmaps/`,
    standardFontDataUrl: `${library}/standard_fonts/`,
    // Picture decoders. Some scanners write pictures that only these can unpack.
    wasmUrl: `${library}/wasm/`,
    useSystemFonts: true,
    // The library prints its warnings to standard output, which may be carrying a protocol.
    verbosity: VerbosityLevel.ERRORS,
  });
}
