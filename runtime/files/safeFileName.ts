import { composed } from "../../shared/composed.ts";
import { baseName, extensionOf } from "../../shared/fileNames.ts";

/** With its ending and a number, a name then stays within the 255 bytes that file systems allow. */
const MAX_STEM_BYTES = 200;
const MAX_ENDING_LENGTH = 10;

/** The last part of a name or path that comes from outside, in a form that every system takes. */
export function safeFileName(filename: string): string {
  const clean = composed(baseName(filename))
    .trim()
    .replace(/[<>:"/\\|?*`\p{Cc}]/gu, "_");
  // No program on Windows could open or delete a file whose name ends like that.
  const name = clean.replace(/[. ]+$/, "") || "attachment";
  const extension = extensionOf(name);
  const ending = extension && extension.length <= MAX_ENDING_LENGTH ? name.slice(-extension.length - 1) : "";
  const stem = new TextEncoder().encode(name.slice(0, name.length - ending.length));
  // A character that is cut in two is left out.
  return new TextDecoder().decode(stem.subarray(0, MAX_STEM_BYTES), { stream: true }) + ending;
}
