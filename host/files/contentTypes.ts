import { basename } from "node:path";
import { extensionOf } from "../../shared/fileNames.ts";
import { contentTypeOf, isShownByBrowser } from "../../shared/fileTypes.ts";

/** For files that our own page shows. HTML is served as plain bytes, since it would run on the API's own address. */
export function mediaTypeOf(path: string): string {
  const isShown = isShownByBrowser(path) || extensionOf(path) === "pdf";
  return isShown ? contentTypeOf(path) : "application/octet-stream";
}

/** Endings of files that a previewed HTML page may load. */
const PARTS_OF_PAGES = new Set(
  [
    "html htm xhtml css js mjs json map webmanifest xml csv txt vtt wasm woff woff2 ttf otf pdf",
    "png jpg jpeg gif webp svg bmp ico avif",
    "mp4 m4v mov webm ogv mp3 wav m4a aac ogg oga opus flac",
  ].flatMap((group) => group.split(" ")),
);

/** Whether a previewed page may load the file: only what pages are made of, and nothing hidden. */
export function isServablePreviewFile(path: string): boolean {
  return !basename(path).startsWith(".") && PARTS_OF_PAGES.has(extensionOf(path));
}
