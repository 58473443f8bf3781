import { collapseWhiteSpace } from "../common/text.ts";
import { parseDocument } from "./parseDocument.ts";

/** A figure, date or quotation on a page. The page's sources should contain it character for character. */
export interface EvidenceCandidate {
  kind: "quote" | "date" | "number";
  value: string;
}

const SHORTEST_QUOTE = 15;
/** Matches header lines that describe the page itself, so their dates and figures don't come from a source. */
const METADATA_LINE_RE =
  /^\s*>\s*(来源|出处|原文|作者|更新|日期|收录|发布|归档|已归档|Sources?|Raw|Original|Author|Updated|Collected|Imported|Published|Archived)\s*[:：]/i;
/**
 * Matches the beginning of a note on the page's status, such as "> 状态：有争议" ("disputed"). Its figures don't come from
 * the page's sources.
 */
const STATUS_LINE_RE = /^>\s*(\*\*)?(状态|Status)(\*\*)?\s*[:：]/i;
const DATE_RE = /(?<![\d.])\d{4}(?:-\d\d(?:-\d\d)?|\/\d\d?\/\d\d?|年\d\d?月(?:\d\d?日)?)(?!\d)/g;
/**
 * Matches a figure with its unit, such as "25kg". `SourceText` would not find the 25 alone, because a letter follows it
 * in the source.
 */
const NUMBER_TOKEN_RE = /(?<![A-Za-z\d_.,])\d+(?:[.,]\d+)*(?:%|[A-Za-z][A-Za-z\d]*)?/g;
const QUOTE_RES = [/“([^“”]+)”/g, /「([^「」]+)」/g, /『([^『』]+)』/g, /"([^"]+)"/g];
const TRIM_PUNCTUATION_RE = /[\s.,;:!?'"“”‘’()，。；：！？、（）「」『』…]/;

/** Returns the figures, dates and quotations of a page, each once, in the order in which they appear. */
export function extractCandidates(pageText: string): EvidenceCandidate[] {
  const { title, header, body } = parseDocument(pageText);
  const found = new Map<string, EvidenceCandidate>();
  const add = (kind: EvidenceCandidate["kind"], text: string) => {
    const value = withoutOuterPunctuation(text);
    if (value) found.set(`${kind} ${value}`, { kind, value });
  };
  const addQuote = (text: string) => {
    if (text.trim().length >= SHORTEST_QUOTE) add("quote", text);
  };

  let block: string[] = [];
  let isBlockQuoted = false;
  const endBlock = () => {
    const text = collapseWhiteSpace(block.join(" "));
    block = [];
    if (isBlockQuoted) return addQuote(text);
    for (const pattern of QUOTE_RES) for (const [, quoted = ""] of text.matchAll(pattern)) addQuote(quoted);
  };

  let isInStatus = false;
  for (const untrimmed of [title ?? "", ...header.filter((line) => !METADATA_LINE_RE.test(line)), ...body]) {
    const line = untrimmed.trim();
    const isQuoted = line.startsWith(">");
    isInStatus = STATUS_LINE_RE.test(line) || (isInStatus && isQuoted);
    // Lines such as "> Source: offer.pdf" may also stand below the page's header. They state nothing that could be
    // checked.
    const isPassedOver = isInStatus || line === "" || METADATA_LINE_RE.test(line);
    if (isPassedOver || isQuoted !== isBlockQuoted) endBlock();
    if (isPassedOver) continue;
    isBlockQuoted = isQuoted;
    const text = stripNoise(line.replace(/^[>\s]+/, ""));
    block.push(text);
    for (const [date] of text.matchAll(DATE_RE)) add("date", date);
    for (const [number] of text.replace(DATE_RE, " ").matchAll(NUMBER_TOKEN_RE)) {
      // Single digits are not checked: nearly every text contains them, or the source has them as words, such as
      // "three".
      if (/\d.*[\d%]/.test(number)) add("number", number);
    }
  }
  endBlock();
  return [...found.values()];
}

/**
 * Removes what may contain digits but states nothing: the numbers of lists and headings, link targets, web addresses
 * and code. Emphasis marks go too.
 */
function stripNoise(line: string): string {
  return line
    .replace(/^(#{1,6}\s+|[-*+]\s+)?\d+(\.\d+)*([.)]\s|、)|^#{1,6}\s+\d+(\.\d+)+\s/, "")
    .replace(/!?\[([^\]]{0,1000})\]\([^)]{0,2000}\)/g, "$1")
    .replace(/\[\[[^\]]{0,300}\]\]|\[\^?\d+\]|`[^`]*`/g, " ")
    .replace(/https?:\/\/[!-~]+/gi, " ")
    .replaceAll("**", "");
}

function withoutOuterPunctuation(text: string): string {
  let [start, end] = [0, text.length];
  while (start < end && TRIM_PUNCTUATION_RE.test(text.charAt(start))) start++;
  while (start < end && TRIM_PUNCTUATION_RE.test(text.charAt(end - 1))) end--;
  return text.slice(start, end);
}
