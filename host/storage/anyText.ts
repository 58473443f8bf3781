import { isUtf8 } from "node:buffer";

/** The text in whichever encoding it is. The start reads many, all of them in UTF-8, and must not wait for the rest. */
export async function anyText(bytes: Buffer): Promise<string> {
  if (isUtf8(bytes)) return bytes.toString();
  const { decodeText } = await import("../../runtime/tools/textFiles.ts");
  return decodeText(bytes);
}
