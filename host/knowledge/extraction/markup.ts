export type XmlEvent =
  | { kind: "open"; name: string; attributes: string }
  | { kind: "close"; name: string }
  | { kind: "text"; text: string };

/**
 * Yields the tags of an XML or HTML text and the texts between them. An empty element such as "<a/>" is both opened and
 * closed. The text is read once from front to back: it may come from a stranger, and a regular expression for whole
 * elements would run for ever on tags that are never closed.
 */
export function* readXml(xml: string): Generator<XmlEvent> {
  for (let at = 0; at < xml.length; ) {
    const start = xml.indexOf("<", at);
    const end = start < 0 ? -1 : xml.indexOf(">", start);
    const text = xml.slice(at, end < 0 ? undefined : start);
    if (text) yield { kind: "text", text };
    if (end < 0) return;
    const tag = xml.slice(start + 1, end);
    at = end + 1;
    if (tag.startsWith("/")) {
      yield { kind: "close", name: tag.slice(1).trim() };
      continue;
    }
    const name = /^[^\s/]*/.exec(tag)?.[0] ?? "";
    yield { kind: "open", name, attributes: tag.slice(name.length) };
    if (tag.endsWith("/")) yield { kind: "close", name };
  }
}

const NAMED_CHARACTERS: Record<string, string> = { lt: "<", gt: ">", quot: '"', apos: "'", amp: "&" };

/** Decodes everything in one pass, so that "&amp;lt;" becomes "&lt;" and not "<". */
export function decodeXmlEntities(text: string): string {
  if (!text.includes("&")) return text;
  return text.replace(/&(?:(lt|gt|quot|apos|amp)|#(\d+)|#[xX]([\da-fA-F]+));/g, (_, name, decimal, hex) =>
    name
      ? (NAMED_CHARACTERS[name] ?? "")
      : String.fromCodePoint(decimal ? Number(decimal) : Number.parseInt(hex, 16)),
  );
}

/** Returns what a reader sees of an HTML or XML file. */
export function textOfMarkup(markup: string): string {
  const pieces: string[] = [];
  for (const event of readXml(HIDDEN_PARTS.reduce(withoutParts, markup))) {
    if (event.kind === "text") pieces.push(event.text);
    // "<br/>" is both opened and closed, "<br>" only opened. So only the opening makes a line break.
    else if (/^br$/i.test(event.name)) pieces.push(event.kind === "open" ? "\n" : "");
    else if (/^(s|strike|del)$/i.test(event.name)) pieces.push("~~");
    // A tab follows every table cell, even an empty one. Otherwise nobody could tell to which column a text belongs.
    else if (event.kind === "close" && /^t[dh]$/i.test(event.name)) pieces.push("\t");
    else pieces.push(event.kind === "close" && /^(p|div|li|tr|h[1-6])$/i.test(event.name) ? "\n" : " ");
  }
  return decodeXmlEntities(pieces.join(""));
}

/**
 * The beginnings and ends of parts that a browser does not show. Comments are among them, in which Word and Outlook
 * keep a document's properties.
 */
const HIDDEN_PARTS = [
  ["<!--", "-->"],
  ["<script\\b", "</script>"],
  ["<style\\b", "</style>"],
];

/**
 * Cuts out the parts with this beginning and end. Their content is no markup, so a "<" in it opens no tag and would
 * confuse `readXml`.
 */
function withoutParts(markup: string, ends: string[]): string {
  const [opening, closing] = ends.map((end) => new RegExp(end, "gi")) as [RegExp, RegExp];
  const pieces: string[] = [];
  let at = 0;
  for (let start = opening.exec(markup); start; start = opening.exec(markup)) {
    closing.lastIndex = start.index;
    if (!closing.test(markup)) break;
    pieces.push(markup.slice(at, start.index));
    at = closing.lastIndex;
    opening.lastIndex = at;
  }
  return [...pieces, markup.slice(at)].join(" ");
}
