const ENDS_LINE = "br, p, div, li, tr, h1, h2, h3, h4";

/** What a mail that waits for approval says, as plain text. */
export function letterOf({ text, html }: Record<string, unknown>): string {
  if (typeof text === "string" && text.trim()) return text.trim();
  // Parsed in a document of its own, in which nothing is loaded or run.
  const letter = new DOMParser().parseFromString(String(html ?? ""), "text/html");
  for (const hidden of letter.querySelectorAll("style, script")) hidden.remove();
  for (const element of letter.querySelectorAll(ENDS_LINE))
    element.after(element.matches("p") ? "\n\n" : "\n");
  for (const cell of letter.querySelectorAll("td, th")) cell.append("  ");
  return (letter.body.textContent ?? "").replace(/\n\s*\n/g, "\n\n").trim();
}
