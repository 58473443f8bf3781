/*
 * Finds the local pictures of an HTML page, reads them from disk and writes them into the page as
 * data URLs.
 */
import { fileURLToPath } from "node:url";
import { absolutePath } from "../../../runtime/tools/paths.ts";
import { readPhoto } from "../scripting/readPhoto.ts";

/**
 * Matches just the address, without its quotes, so `replace` can swap it alone. Addresses that
 * begin with data:, http: or https: stay as they are.
 */
const PICTURE = /(?<=<img\b[^>]*\bsrc\s*=\s*(["']))(?!data:|https?:)[^"']+(?=\1)/gi;

/** Puts the pictures that a page names into it, for whoever reads it elsewhere. */
export async function embedPictures(html: string, folder: string): Promise<string> {
  const pictures = new Map<string, string>();
  for (const [source] of html.matchAll(PICTURE)) {
    const path = source.startsWith("file:") ? fileURLToPath(source) : absolutePath(folder, decodeURI(source));
    const { data, format } = await readPhoto(path);
    pictures.set(source, `data:image/${format};base64,${data.toString("base64")}`);
  }
  return html.replace(PICTURE, (source) => pictures.get(source) ?? source);
}
