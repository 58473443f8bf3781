import { encodingOf } from "../../runtime/tools/textFiles.ts";

/** Finds an HTML page's own declaration of an encoding other than UTF-8. */
const NAMES_ANOTHER = /<meta[^>]+charset\s*=\s*["']?(?!utf-?8)\w/i;

/**
 * Puts the file's encoding into its content type, which browsers trust more than the page's own declaration. So if the
 * bytes aren't Unicode, and the page declares an encoding other than UTF-8, the type names none.
 */
export function withEncodingOf(bytes: Buffer, type: string): string {
  const encoding = encodingOf(bytes);
  if (!encoding.startsWith("utf") && NAMES_ANOTHER.test(bytes.toString("latin1", 0, 1024)))
    return "text/html";
  return type.replace("utf-8", encoding);
}
