import { encodingOf } from "../../runtime/tools/textFiles.ts";

/** A page from anywhere can be in any encoding, and knows its own. */
const NAMES_ANOTHER = /<meta[^>]+charset\s*=\s*["']?(?!utf-?8)\w/i;

/** Gives the type the encoding that the bytes have: browsers believe it before the page's own word. */
export function withEncodingOf(bytes: Buffer, type: string): string {
  const encoding = encodingOf(bytes);
  if (!encoding.startsWith("utf") && NAMES_ANOTHER.test(bytes.toString("latin1", 0, 1024)))
    return "text/html";
  return type.replace("utf-8", encoding);
}
