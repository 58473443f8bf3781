import { existsSync } from "node:fs";
import { unescape as decoded } from "node:querystring";
import { fileURLToPath } from "node:url";
import { presentPath } from "../../../../runtime/tools/paths.ts";
import { readPhoto } from "../scripting/readPhoto.ts";

const PICTURE = /(?<=<img\b[^>]*\bsrc\s*=\s*(["']))(?!data:|https?:|\1).+?(?=\1)/gi;

/** Puts the pictures that an HTML page refers to into the page itself, so that it shows them wherever it is opened. */
export async function embedPictures(html: string, folder: string): Promise<string> {
  const pictures = new Map<string, string>();
  for (const [source] of html.matchAll(PICTURE)) {
    // The page may name a file such as "Müller & Söhne 50%.png" just like that, or escaped as in HTML and URLs: try
    // both.
    const name = source.startsWith("file:") ? fileURLToPath(source) : source.replaceAll("&amp;", "&");
    // Look beside the page, and then in the current folder: a script may write the page to the temporary folder, but
    // name pictures by their path from where it runs itself.
    const places = [name, decoded(name)].flatMap((each) => [folder, "."].map((at) => presentPath(at, each)));
    const { data, format } = await readPhoto((await Promise.all(places)).find(existsSync) ?? name);
    pictures.set(source, `data:image/${format};base64,${data.toString("base64")}`);
  }
  return html.replace(PICTURE, (source) => pictures.get(source) ?? source);
}
