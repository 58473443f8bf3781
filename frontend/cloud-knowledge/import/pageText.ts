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

/** Old pages of a Chinese Windows are written in GBK, and others name their encoding in their head. */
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

/** What the page is about, without its menus and notices. */
export function extractContent(html: string): Article | undefined {
  try {
    // No script of a document that was made in this way ever runs. Where a line ends in the HTML, none ends on the page.
    const page = new DOMParser().parseFromString(html.replace(/\s+/g, " "), "text/html");
    // Between two elements their text has nothing: 5 pieces at 4.20 would be 54.20.
    for (const small of page.querySelectorAll("sup")) small.textContent = raised(small.textContent);
    for (const old of page.querySelectorAll("s, strike, del"))
      old.textContent = `~~${old.textContent.trim()}~~`;
    for (const cell of page.querySelectorAll("td, th")) cell.append(" | ");
    // A row goes on after the last paragraph of its cell.
    const lines =
      "br, tr, :is(p, div, section, li, dt, dd, h1, h2, h3, h4, h5, h6):not(:is(td, th) :last-child)";
    for (const line of page.querySelectorAll(lines)) line.after("\n");
    const article = new Readability(page).parse();
    if (!article) return undefined;
    // No empty lines: the import leaves out what is short between two of them, such as a price.
    const textContent = (article.textContent ?? "").replace(/ +/g, " ").replace(/\s*\n\s*/g, "\n");
    return { title: article.title ?? "", textContent: textContent.trim() };
  } catch {
    return undefined;
  }
}

/** Whatever lacks its end is matched up to the page's: the search for each end by itself would take for ever. */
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
