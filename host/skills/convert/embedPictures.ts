import { resolve } from "node:path";
import { fileURLToPath } from "node:url";
import sharp from "sharp";

const PICTURE = /(?<=<img\b[^>]*\bsrc\s*=\s*(["']))(?!data:|https?:)[^"']+(?=\1)/gi;
/** As many dots as paper shows on the width of a page. */
const LONGEST_SIDE = 1600;

/**
 * Puts the pictures of a page into it. Phones tell beside a photo which side is up, which Word does not read, and take it
 * in a size that no mail would carry.
 */
export async function embedPictures(html: string, folder: string): Promise<string> {
  const pictures = new Map<string, string>();
  for (const [source] of html.matchAll(PICTURE)) {
    const path = source.startsWith("file:") ? fileURLToPath(source) : resolve(folder, decodeURI(source));
    const picture = sharp(path)
      .autoOrient()
      .resize({ width: LONGEST_SIDE, height: LONGEST_SIDE, fit: "inside", withoutEnlargement: true });
    const type = (await picture.metadata()).format === "jpeg" ? "jpeg" : "png";
    const bytes = await picture.toFormat(type, { quality: 85 }).toBuffer();
    pictures.set(source, `data:image/${type};base64,${bytes.toString("base64")}`);
  }
  return html.replace(PICTURE, (source) => pictures.get(source) ?? source);
}
