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
    // Without the character maps a Chinese file whose font is not embedded has no text, and passes for a scan.
    cMapUrl: `${library}/cmaps/`,
    standardFontDataUrl: `${library}/standard_fonts/`,
    // Scanners write pictures that only these can unpack.
    wasmUrl: `${library}/wasm/`,
    useSystemFonts: true,
    // Its warnings go to standard output, over which the host may be speaking a protocol.
    verbosity: VerbosityLevel.ERRORS,
  });
}
