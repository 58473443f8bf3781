import { isUtf8 } from "node:buffer";

/**
 * Decodes a text in any encoding. UTF-8 needs no further code: the program's start reads many such texts, and must not
 * wait until the code for the others is loaded.
 */
export async function anyText(bytes: Buffer): Promise<string> {
  if (isUtf8(bytes)) return bytes.toString();
  const { decodeText } = await import("../../runtime/tools/textFiles.ts");
  return decodeText(bytes);
}
