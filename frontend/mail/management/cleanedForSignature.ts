import { sanitizeSignatureHtml } from "../../../shared/mailSignature.ts";

/** What another program has put on the clipboard, as a signature may hold it. */
export function cleanedForSignature(html: string): string {
  const { body } = new DOMParser().parseFromString(html, "text/html");
  // Word gives each cell a paragraph: its row would fall apart into lines.
  for (const block of body.querySelectorAll(":is(td, th) > :is(p, div):only-child")) {
    block.replaceWith(...block.childNodes);
  }
  return sanitizeSignatureHtml(body.innerHTML);
}
