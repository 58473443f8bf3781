import { collapseWhiteSpace } from "../common/text.ts";
import { parseDocument } from "./parseDocument.ts";

/** Something that a page asserts, and that its source should hold character for character. */
export interface EvidenceCandidate {
  kind: "quote" | "date" | "number";
  value: string;
}

const SHORTEST_QUOTE = 15;
/** Header lines that describe the page; their dates and figures are not the source's. */
const METADATA_LINE_RE =
  /^\s*>\s*(来源|出处|原文|作者|更新|日期|收录|发布|归档|已归档|Sources?|Raw|Original|Author|Updated|Collected|Imported|Published|Archived)\s*[:：]/i;
/** Begins a note such as "> 状态：有争议", whose figures come from elsewhere. */
const STATUS_LINE_RE = /^>\s*(\*\*)?(状态|Status)(\*\*)?\s*[:：]/i;
const DATE_RE = /(?<![\d.])\d{4}(?:-\d\d(?:-\d\d)?|\/\d\d?\/\d\d?|年\d\d?月(?:\d\d?日)?)(?!\d)/g;
/** "25kg" is taken with its unit, since "25" alone is not found in front of a letter. */
const NUMBER_TOKEN_RE = /(?<![A-Za-z\d_.,])\d+(?:[.,]\d+)*(?:%|[A-Za-z][A-Za-z\d]*)?/g;
const QUOTE_RES = [/“([^“”]+)”/g, /「([^「」]+)」/g, /『([^『』]+)』/g, /"([^"]+)"/g];
const TRIM_PUNCTUATION_RE = /[\s.,;:!?'"“”‘’()，。；：！？、（）「」『』…]/;

/** The figures, dates and quotations of a page, each once, in its order. */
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
    // Source lines further down the page name files, and quote nothing.
    const isPassedOver = isInStatus || line === "" || METADATA_LINE_RE.test(line);
    if (isPassedOver || isQuoted !== isBlockQuoted) endBlock();
    if (isPassedOver) continue;
    isBlockQuoted = isQuoted;
    const text = stripNoise(line.replace(/^[>\s]+/, ""));
    block.push(text);
    for (const [date] of text.matchAll(DATE_RE)) add("date", date);
    for (const [number] of text.replace(DATE_RE, " ").matchAll(NUMBER_TOKEN_RE)) {
      // A single digit is in nearly every text, or stands there as a word.
      if (/\d.*[\d%]/.test(number)) add("number", number);
    }
  }
  endBlock();
  return [...found.values()];
}

/** Without the numbering of lists and headings, links' targets, addresses, code and emphasis marks. */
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
