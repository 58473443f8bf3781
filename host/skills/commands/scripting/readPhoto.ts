import sharp from "sharp";

/** For the longer side. On a page or slide, nobody would see more. */
const MOST_PIXELS = 1200;

/** Reads a photo and turns it upright: phones store photos sideways with a note, which office programs ignore. */
export async function readPhoto(path: string) {
  const format = /\.(png|svg|webp|gif)$/i.test(path) ? "png" : "jpeg";
  const size = { width: MOST_PIXELS, height: MOST_PIXELS, fit: "inside", withoutEnlargement: true } as const;
  const photo = sharp(path).rotate().resize(size).toFormat(format);
  const { data, info } = await photo.toBuffer({ resolveWithObject: true });
  return { data, format, heightToWidth: info.height / info.width };
}
