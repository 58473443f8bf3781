import { existsSync } from "node:fs";
import { unescape as decoded } from "node:querystring";
import { fileURLToPath } from "node:url";
import { absolutePath } from "../../../../runtime/tools/paths.ts";
import { readPhoto } from "../scripting/readPhoto.ts";

const PICTURE = /(?<=<img\b[^>]*\bsrc\s*=\s*(["']))(?!data:|https?:|\1).+?(?=\1)/gi;

/** Puts the pictures that a page names into it, for whoever reads it elsewhere. */
export async function embedPictures(html: string, folder: string): Promise<string> {
  const pictures = new Map<string, string>();
  for (const [source] of html.matchAll(PICTURE)) {
    // "Müller & Söhne 50%.png" stands there as it is, or as pages write it.
    const name = source.startsWith("file:") ? fileURLToPath(source) : source.replaceAll("&amp;", "&");
    // Scripts write a page to the temporary folder, and name pictures as they find them themselves.
    const places = [name, decoded(name)].flatMap((each) => [folder, "."].map((at) => absolutePath(at, each)));
    const { data, format } = await readPhoto(places.find(existsSync) ?? name);
    pictures.set(source, `data:image/${format};base64,${data.toString("base64")}`);
  }
  return html.replace(PICTURE, (source) => pictures.get(source) ?? source);
}
