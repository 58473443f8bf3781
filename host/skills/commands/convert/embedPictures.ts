import { existsSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { absolutePath } from "../../../../runtime/tools/paths.ts";
import { readPhoto } from "../scripting/readPhoto.ts";

const PICTURE = /(?<=<img\b[^>]*\bsrc\s*=\s*(["']))(?!data:|https?:)[^"']+(?=\1)/gi;

/** Puts the pictures that a page names into it, for whoever reads it elsewhere. */
export async function embedPictures(html: string, folder: string): Promise<string> {
  const pictures = new Map<string, string>();
  for (const [source] of html.matchAll(PICTURE)) {
    const name = source.startsWith("file:") ? fileURLToPath(source) : decodeURI(source);
    const beside = absolutePath(folder, name);
    // Scripts write a page to the temporary folder, and name pictures as they find them themselves.
    const { data, format } = await readPhoto(existsSync(beside) ? beside : absolutePath(".", name));
    pictures.set(source, `data:image/${format};base64,${data.toString("base64")}`);
  }
  return html.replace(PICTURE, (source) => pictures.get(source) ?? source);
}
