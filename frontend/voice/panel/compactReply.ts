import { getTexts } from "../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../shell/i18n/texts/compactPanel.ts";

/** A segment without its closing tag goes on to the end: it is still being written. */
const BROADCAST_PATTERNS = [
  /\[(?:口播|播报)\]([\s\S]*?)(?:\[\/(?:口播|播报)\]|$)/g,
  /【(?:口播|播报)】([\s\S]*?)(?:【\/(?:口播|播报)】|$)/g,
];
const RAW_HTML_START =
  /<(?:!doctype\s+html|html|body|main|section|article|div|table|h[1-6]|p|ul|ol|style|script|svg|canvas)\b/i;
/** In code points. */
const COMPACT_SPEECH_MAX_LENGTH = 180;

export interface HtmlBlock {
  code: string;
  /** It is not complete yet. */
  streaming: boolean;
}

/** An answer, cut into what is spoken, what is shown and its report. */
export interface CompactReply {
  broadcastText: string;
  htmlBlock?: HtmlBlock;
  visibleText: string;
  /** All but the spoken segments, the report in a fence, so that it is drawn and not shown as code. */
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

/** HTML that stands in the answer without a fence, with the elements that follow directly. */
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

/** Just after the element that begins at `start`; nothing while that is still open. */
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

/** What of an answer is said aloud: of a long one its beginning, or that there is a report. */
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

/** To the end of the sentence in which the limit lies: so a growing answer never takes back what is being said. */
function withinSentence(text: string, characters: string[]): string {
  const limit = characters.slice(0, COMPACT_SPEECH_MAX_LENGTH - 1).join("").length;
  const end = /[。！？!?；;\n]|\.(?=\s)/.exec(text.slice(limit));
  return end ? text.slice(0, limit + end.index + 1) : text;
}
