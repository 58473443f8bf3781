import { unmarkedEncoding } from "../../shared/unmarkedEncoding.ts";

/** In UTF-8, or where that fails in another encoding; a byte-order mark can name UTF-16. The mark itself goes. */
export function decodeText(bytes: Uint8Array, otherwise?: string): string {
  const mark = { 65534: "utf-16le", 65279: "utf-16be" }[((bytes[0] ?? 0) << 8) | (bytes[1] ?? 0)];
  if (mark) return new TextDecoder(mark).decode(bytes);
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder(otherwise ?? unmarkedEncoding(bytes)).decode(bytes);
  }
}
