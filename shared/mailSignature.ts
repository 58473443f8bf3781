import { decodeNamedCharacterReference } from "decode-named-character-reference";

export const MAX_SIGNATURE_HTML_LENGTH = 5000;

const ALLOWED_TAGS = new Set(["br", "p", "div", "strong", "b", "em", "i", "u", "a", "ul", "ol", "li"]);
/**
 * Matches the attributes of all tags but links. They are removed before the length is limited: Office programs write
 * ten times as much formatting as text, and the signature would be cut off.
 */
const ATTRIBUTES = /(<(?!a\s)[a-z][\w:]*)\s[^<>]*(?=>)/gi;
/**
 * Matches the ends of table cells, rows and tables, which are replaced by a space or a line break. If the tag before
 * them has ended the line already, only that tag stays.
 */
const TABLE_ENDS = /(<br>|<\/(?:p|div|ul|ol)>)?(?:\s*<\/t(?:d|h|r|body|able)>)+/gi;
const REMOVED_WITH_CONTENT = /<(script|style|iframe|object|embed|svg|math)\b[^>]*>.*?<\/\1\s*>/gis;
const MAX_DECODINGS = 4;

/** Leaves text, a few formatting tags without attributes, and links. A second pass changes nothing. */
export function sanitizeSignatureHtml(value: unknown): string {
  const source = String(value ?? "")
    .replaceAll("\0", "")
    .replace(ATTRIBUTES, "$1")
    .slice(0, MAX_SIGNATURE_HTML_LENGTH)
    // Many signatures are laid out in tables, of which only the text is kept. Blanks and line breaks take the place of
    // the cells' and rows' ends, or their texts would run into one word.
    .replace(TABLE_ENDS, (ends, lineEnd) => lineEnd ?? (/<\/tr>/i.test(ends) ? "<br>" : " "));
  if (!source.trim()) return "";
  const html = source.replace(REMOVED_WITH_CONTENT, "");
  if (!hasTag(html)) return textToSignatureHtml(decodeEntities(html));
  return (
    html
      .split(/(<[^>]*>)/)
      .map((piece) => (piece.startsWith("<") ? allowedTag(piece) : escapeHtml(decodeEntities(piece))))
      .join("")
      .slice(0, MAX_SIGNATURE_HTML_LENGTH)
      // The cut at the maximum length may have split a tag.
      .replace(/<[^>]*$/, "")
  );
}

function allowedTag(tag: string): string {
  const closed = /^<\s*\/\s*([a-z\d]+)\s*>$/i.exec(tag)?.[1]?.toLowerCase();
  if (closed) return ALLOWED_TAGS.has(closed) && closed !== "br" ? `</${closed}>` : "";
  const [, opened = "", attributes = ""] = /^<\s*([a-z\d]+)([^>]*)>$/i.exec(tag) ?? [];
  const name = opened.toLowerCase();
  if (!ALLOWED_TAGS.has(name)) return "";
  const href = name === "a" && readHref(attributes);
  return href ? `<a href="${escapeAttribute(href)}">` : `<${name}>`;
}

function readHref(attributes: string): string | undefined {
  const found = /\bhref\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]+))/i.exec(attributes);
  return safeHref(found?.[1] ?? found?.[2] ?? found?.[3] ?? "");
}

function safeHref(value: string): string | undefined {
  const address = decodeEntities(value);
  // Browsers ignore control characters and blanks in a scheme, so a link that has some is kept as well.
  const asRead = address.replace(/[\p{Cc}\s]/gu, "");
  return /^(https?|mailto|tel):/i.test(asRead) ? address.trim() : undefined;
}

/**
 * Whether the text contains an HTML tag. Addresses in angle brackets, such as "<li@trader.example>" and
 * "<https://trader.example>", are none.
 */
export function hasTag(text: string): boolean {
  return /<\/?[a-z][\w:-]*(?:\s[^>]*)?\/?>/i.test(text);
}

export function textToSignatureHtml(text: string): string {
  return escapeHtml(text).replace(/\r?\n/g, "<br>");
}

/** Decodes HTML entities, also in a text that was escaped several times. */
export function decodeEntities(text: string): string {
  let decoded = text;
  for (let round = 0; round < MAX_DECODINGS; round++) {
    const next = decodeEntitiesOnce(decoded);
    if (next === decoded) break;
    decoded = next;
  }
  return decoded;
}

function decodeEntitiesOnce(text: string): string {
  return text
    .replace(/&#x([\da-f]+);?/gi, (_, digits: string) => safeCodePoint(Number.parseInt(digits, 16)))
    .replace(/&#(\d+);?/g, (_, digits: string) => safeCodePoint(Number(digits)))
    .replace(/&([a-z]+\d*);/gi, (whole, name: string) =>
      name === "nbsp" ? " " : decodeNamedCharacterReference(name) || whole,
    );
}

function safeCodePoint(codePoint: number): string {
  return codePoint <= 0x10ffff ? String.fromCodePoint(codePoint) : "";
}

function escapeHtml(text: string): string {
  return text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
}

function escapeAttribute(text: string): string {
  return escapeHtml(text).replaceAll('"', "&quot;");
}
