import { unmarkedEncoding } from "../../shared/unmarkedEncoding.ts";

/**
 * Decodes a text file as UTF-16 if a byte-order mark says so, otherwise as UTF-8. If it is no valid UTF-8, `otherwise`
 * or a guessed encoding is used. The mark is left out of the text.
 */
export function decodeText(bytes: Uint8Array, otherwise?: string): string {
  const mark = { 65534: "utf-16le", 65279: "utf-16be" }[((bytes[0] ?? 0) << 8) | (bytes[1] ?? 0)];
  if (mark) return new TextDecoder(mark).decode(bytes);
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder(otherwise ?? unmarkedEncoding(bytes)).decode(bytes);
  }
}
