import { Readability } from "@mozilla/readability";
import { raised } from "../../../shared/raised.ts";
import { decodeText } from "../../shell/decodeText.ts";

const HEAD_BYTES = 4096;

const ENTITIES: Record<string, string> = {
  nbsp: " ",
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  "#x27": "'",
};

/** Decodes a web page. Many old Chinese pages are in GBK, and others name their encoding in a `<meta>` tag. */
export function decodePage(bytes: Uint8Array): string {
  const head = new TextDecoder("latin1").decode(bytes.subarray(0, HEAD_BYTES));
  const [, declared] = /<meta[^>]*charset\s*=\s*["']?([\w-]+)/i.exec(head) ?? [];
  try {
    return decodeText(bytes, declared);
  } catch {
    // The page names an encoding that does not exist.
    return decodeText(bytes);
  }
}

export interface Article {
  title: string;
  textContent: string;
}

/** The main text of a web page, without its menus and notices. */
export function extractContent(html: string): Article | undefined {
  try {
    // `DOMParser` never runs a page's scripts. A line break in the HTML is only a space on the page.
    const page = new DOMParser().parseFromString(html.replace(/\s+/g, " "), "text/html");
    // The text of neighbouring elements is joined with nothing in between: table cells with "5" and "4.20" would become
    // "54.20". So the next lines separate the cells, and mark raised and struck-out text.
    for (const small of page.querySelectorAll("sup")) small.textContent = raised(small.textContent);
    for (const old of page.querySelectorAll("s, strike, del"))
      old.textContent = `~~${old.textContent.trim()}~~`;
    for (const cell of page.querySelectorAll("td, th")) cell.append(" | ");
    // A line break follows each of these elements. The last paragraph of a table cell gets none, since its row goes on.
    const lines =
      "br, tr, :is(p, div, section, li, dt, dd, h1, h2, h3, h4, h5, h6):not(:is(td, th) :last-child)";
    for (const line of page.querySelectorAll(lines)) line.after("\n");
    const article = new Readability(page).parse();
    if (!article) return undefined;
    // Removes empty lines: `fallbackParse` would take them for the ends of paragraphs, and leave out short paragraphs
    // such as a price.
    const textContent = (article.textContent ?? "").replace(/ +/g, " ").replace(/\s*\n\s*/g, "\n");
    return { title: article.title ?? "", textContent: textContent.trim() };
  } catch {
    return undefined;
  }
}

/**
 * A script or tag that is never closed is matched up to the end of the page. Otherwise the search for its end would
 * begin anew at every "<", and take minutes on a large page.
 */
export function stripHtml(html: string): string {
  return html
    .replace(/<(script|style)\b[\s\S]*?(?:<\/\1\s*>|$)/gi, "")
    .replace(/<[^>]+(>?)/g, (found, end) => (end ? "" : found))
    .replace(/&(nbsp|amp|lt|gt|quot|#x27);/g, (_, name: string) => ENTITIES[name] as string)
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}

export function withoutGaps(text: string): string {
  return text.replace(/\s{3,}/g, "\n\n").trim();
}
