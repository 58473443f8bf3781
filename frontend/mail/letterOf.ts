import { hasTag } from "../../shared/mailSignature.ts";

const ENDS_LINE = "br, p, div, li, tr, h1, h2, h3, h4";

/** The text of a mail that the agent has written, as its reader sees it. The tools have several names for this text. */
export function letterOf({ html, text, content, body, message }: Record<string, unknown>): string {
  const written = String(html || text || content || body || message || "");
  if (!hasTag(written)) return written.trim();
  // `DOMParser` creates a separate document, in which nothing is loaded or run.
  const letter = new DOMParser().parseFromString(written, "text/html");
  for (const hidden of letter.querySelectorAll("style, script")) hidden.remove();
  for (const element of letter.querySelectorAll(ENDS_LINE))
    element.after(element.matches("p") ? "\n\n" : "\n");
  for (const cell of letter.querySelectorAll("td, th")) cell.append("  ");
  return (letter.body.textContent ?? "").replace(/\n\s*\n/g, "\n\n").trim();
}
