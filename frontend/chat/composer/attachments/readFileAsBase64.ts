import { toBase64 } from "../../../shell/base64.ts";

/** For files that the page got without a path: picked, dropped or pasted ones. */
export async function readFileAsBase64(file: File): Promise<{ data: string; mediaType: string }> {
  return { data: toBase64(new Uint8Array(await file.arrayBuffer())), mediaType: file.type };
}
