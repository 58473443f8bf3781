/** Each is matched against the first twelve bytes, read as Latin-1. */
const SIGNATURES = [
  ["image/png", (head) => head.startsWith("\x89PNG\r\n\x1a\n")],
  ["image/jpeg", (head) => head.startsWith("\xff\xd8\xff")],
  ["image/gif", (head) => head.startsWith("GIF8")],
  ["image/bmp", (head) => head.startsWith("BM")],
  ["image/tiff", (head) => head.startsWith("II*\0") || head.startsWith("MM\0*")],
  ["image/webp", (head) => /^RIFF.{4}WEBP/s.test(head)],
  ["image/heic", (head) => /^.{4}ftyp(heic|heix|hevc|hevx)/s.test(head)],
  ["image/heif", (head) => /^.{4}ftyp(mif1|msf1)/s.test(head)],
] as const satisfies [string, (head: string) => boolean][];

export type ImageMime = (typeof SIGNATURES)[number][0];

/** Recognises a picture by its first bytes, because file names and declared types are often wrong. */
export function sniffImageMime(bytes: Buffer): ImageMime | undefined {
  const head = bytes.toString("latin1", 0, 12);
  return SIGNATURES.find(([, matches]) => matches(head))?.[0];
}
