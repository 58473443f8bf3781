import sharp from "sharp";

/** More is not seen on a page or slide. */
const MOST_PIXELS = 1200;

/** Phones store photos that lie on their side, with a note of how to turn them that office programs do not read. */
export async function readPhoto(path: string) {
  const format = /\.(png|svg|webp|gif)$/i.test(path) ? "png" : "jpeg";
  const size = { width: MOST_PIXELS, height: MOST_PIXELS, fit: "inside", withoutEnlargement: true } as const;
  const photo = sharp(path).rotate().resize(size).toFormat(format);
  const { data, info } = await photo.toBuffer({ resolveWithObject: true });
  return { data, format, heightToWidth: info.height / info.width };
}
