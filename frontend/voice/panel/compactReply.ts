import { getTexts } from "../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../shell/i18n/texts/compactPanel.ts";

/**
 * Find the parts that the model has marked to be spoken. A part without its closing tag is still being written, and
 * goes on to the end of the text.
 */
const BROADCAST_PATTERNS = [
  /\[(?:口播|播报)\]([\s\S]*?)(?:\[\/(?:口播|播报)\]|$)/g,
  /【(?:口播|播报)】([\s\S]*?)(?:【\/(?:口播|播报)】|$)/g,
];
const RAW_HTML_START =
  /<(?:!doctype\s+html|html|body|main|section|article|div|table|h[1-6]|p|ul|ol|style|script|svg|canvas)\b/i;
/** A longer answer is not spoken as a whole. Counted in code points. */
const COMPACT_SPEECH_MAX_LENGTH = 180;

export interface HtmlBlock {
  code: string;
  /** The HTML is not complete yet. */
  streaming: boolean;
}

/** An answer, split into the text to speak, the text to show and its HTML report. */
export interface CompactReply {
  broadcastText: string;
  htmlBlock?: HtmlBlock;
  visibleText: string;
  /** The answer without its spoken parts. Its HTML report is in a code fence, so that the chat draws it. */
  markdown: string;
}

interface FoundHtml {
  block: HtmlBlock;
  start: number;
  end: number;
}

export function splitBroadcast(text: string): { broadcastText: string; remainder: string } {
  const segments = BROADCAST_PATTERNS.flatMap((pattern) =>
    [...text.matchAll(pattern)].map(([, segment = ""]) => segment.trim()),
  );
  const remainder = BROADCAST_PATTERNS.reduce((rest, pattern) => rest.replace(pattern, ""), text);
  return { broadcastText: segments.filter(Boolean).join("\n"), remainder: remainder.trim() };
}

export function lastFencedHtml(text: string): FoundHtml | undefined {
  const found = [...text.matchAll(/```html?\s*([\s\S]*?)(```|$)/gi)].at(-1);
  if (!found) return undefined;
  const [whole, code = "", closing] = found;
  return {
    block: { code: code.trim(), streaming: !closing },
    start: found.index,
    end: found.index + whole.length,
  };
}

/** Finds HTML that the model has written outside of a code fence: the first element, and those that follow directly. */
export function rawHtml(text: string): FoundHtml | undefined {
  const start = text.search(RAW_HTML_START);
  if (start === -1) return undefined;
  let end: number | undefined;
  for (let next = start; next !== -1; ) {
    end = rawHtmlEnd(text, next);
    if (end === undefined) break;
    const following = end + (/^\s*/.exec(text.slice(end)) as RegExpExecArray)[0].length;
    next = text.slice(following).search(RAW_HTML_START) === 0 ? following : -1;
  }
  const code = text.slice(start, end).trim();
  return { block: { code, streaming: end === undefined }, start, end: end ?? text.length };
}

/** The position just after the element that begins at `start`; undefined while that element is not closed. */
export function rawHtmlEnd(text: string, start: number): number | undefined {
  const html = text.slice(start);
  const declaration = /^<!doctype\s+html[^>]*>/i.exec(html)?.[0].length ?? 0;
  const root = /^\s*<([a-z][\w:-]*)/i.exec(html.slice(declaration))?.[1];
  if (!root) return undefined;
  const tags = new RegExp(`<(/?)${root}(?![\\w:-])[^>]*>`, "gi");
  tags.lastIndex = declaration;
  let depth = 0;
  for (let tag = tags.exec(html); tag; tag = tags.exec(html)) {
    if (tag[1]) depth--;
    else if (!tag[0].endsWith("/>")) depth++;
    if (depth === 0) return start + tags.lastIndex;
  }
  return undefined;
}

export function parseCompactAssistantResponse(text: string): CompactReply {
  const { broadcastText, remainder } = splitBroadcast(text);
  const fenced = lastFencedHtml(remainder);
  const found = fenced ?? rawHtml(remainder);
  if (!found) return { broadcastText, visibleText: remainder, markdown: remainder };
  const { block, start, end } = found;
  const [before, after] = [remainder.slice(0, start), remainder.slice(end)];
  const fence = `\n\`\`\`html\n${block.code}${block.streaming ? "" : "\n```\n"}`;
  return {
    broadcastText,
    htmlBlock: block,
    visibleText: `${before}\n${after}`.trim(),
    markdown: fenced ? remainder : before + fence + after,
  };
}

/** What is read aloud of an answer: of a long one only the beginning, or only the notice that there is a report. */
export function selectCompactSpeechText(
  { broadcastText, htmlBlock, visibleText }: CompactReply,
  { streaming = false } = {},
): string {
  const text = broadcastText || visibleText.trim();
  const { longResultNotice } = getTexts(compactPanelTexts).speech;
  if (!text && htmlBlock) return streaming ? "" : longResultNotice;
  const characters = [...text];
  if (characters.length <= COMPACT_SPEECH_MAX_LENGTH) return text;
  return htmlBlock ? longResultNotice : withinSentence(text, characters);
}

/**
 * Cuts the text after the sentence that reaches the limit. That position stays the same while the answer grows, so
 * nothing is taken back that is already being spoken.
 */
function withinSentence(text: string, characters: string[]): string {
  const limit = characters.slice(0, COMPACT_SPEECH_MAX_LENGTH - 1).join("").length;
  const end = /[。！？!?；;\n]|\.(?=\s)/.exec(text.slice(limit));
  return end ? text.slice(0, limit + end.index + 1) : text;
}
