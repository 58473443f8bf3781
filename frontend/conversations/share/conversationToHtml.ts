/*
 * Turns a conversation into one self-contained HTML page. Messages are reduced to the parts that
 * the page shows, then embedded as encoded JSON next to the styles and scripts in the slots of the
 * template. Title, date and site are escaped into the markup here, while the messages stay data
 * until the viewer script decodes and draws them in the browser.
 */
import type { ChatAssistantMessage, ChatMessage, ChatToolCallContext } from "../../../shared/conversation.ts";
import { ownWords } from "../../../shared/ownWords.ts";
import { toBase64 } from "../../shell/base64.ts";
import { textOf } from "../messages/loadedMessages.ts";
import type { PageData, PageMessage, PagePicture } from "./page/PageData.ts";
import { templateHtml } from "./page/template.ts";
import { safeFilename } from "./safeFilename.ts";

/** The styles and scripts of the exported page. */
export interface PageAssets {
  css: string;
  markdownRenderer: string;
  codeHighlighter: string;
  viewerScript: string;
}

interface PageContent {
  title: string;
  conversationId: string;
  createdAt?: number;
  messages: readonly ChatMessage[];
  pictures?: PagePicture[];
  /** A data URL. */
  logo?: string;
  /** The product's web site, where this installation has one. */
  site?: string;
}

/** Makes a single HTML file that any browser can open offline. */
export function conversationToHtml(
  { conversationId, createdAt, messages, pictures, logo, site, ...content }: PageContent,
  assets: PageAssets,
): string {
  const title = content.title || conversationId || "对话导出";
  const data: PageData = { title, createdAt, messages: buildMessages(messages), pictures };
  // The session data is base64 of UTF-8 bytes, so no message text can close the script element
  // that holds it, and characters beyond Latin-1 survive. A logo that is not a data URL is
  // dropped, since the page must work offline.
  const slots: Record<string, string> = {
    TITLE: escapeHtml(title),
    DATE: escapeHtml(formatDate(createdAt)),
    LOGO: logo?.startsWith("data:") ? escapeHtml(logo) : "",
    SITE_LINK: site
      ? ` · <a href="${escapeHtml(site)}" target="_blank" rel="noopener">${escapeHtml(site)}</a>`
      : "",
    CSS: assets.css,
    SESSION_DATA: toBase64(new TextEncoder().encode(JSON.stringify(data))),
    MARKDOWN_RENDERER: asInlineScript(assets.markdownRenderer),
    CODE_HIGHLIGHTER: asInlineScript(assets.codeHighlighter),
    VIEWER_SCRIPT: asInlineScript(assets.viewerScript),
  };
  // Fill all slots in one pass: if the conversation itself has a text such as "{{TITLE}}", it stays as it is.
  return templateHtml.replace(/\{\{(\w+)\}\}/g, (_, name) => slots[name] ?? "");
}

/**
 * The day is taken in UTC: an export at 07:00 in a UTC+8 zone carries the previous day's date.
 */
export function defaultExportFilename(title: string): string {
  return `${safeFilename(title)}-${new Date().toISOString().slice(0, 10)}.html`;
}

/**
 * Returning an empty array makes `flatMap` drop the message, as happens to system messages without
 * text and to unknown roles.
 */
function buildMessages(messages: readonly ChatMessage[]): PageMessage[] {
  return messages.flatMap((message): PageMessage | [] => {
    const text = textOf(message) || undefined;
    if (message.role === "system" || message.isSystem) return text ? { role: "system", text } : [];
    if (message.role === "user")
      return {
        role: "user",
        text: text && ownWords(text),
        images: unlessEmpty(imageBlocksOf(message.content)),
      };
    if (message.role !== "assistant") return [];
    return {
      role: "assistant",
      thinking: message.thinking || undefined,
      toolCalls: unlessEmpty(toolCallsOf(message)),
      text,
    };
  });
}

/**
 * Blocks with empty data are skipped, as there would be nothing to draw.
 */
function imageBlocksOf(content: ChatMessage["content"]) {
  if (typeof content === "string") return [];
  return content.flatMap((block) =>
    block.type === "image" && block.source?.data
      ? { data: block.source.data, mimeType: block.source.media_type || "image/png" }
      : [],
  );
}

/**
 * The context calls stand in only when `toolCalls` is empty. Otherwise they just supply missing
 * results: a call "a" with a blank result takes that of context call "a". The check on `id` keeps
 * two calls without ids from matching.
 */
function toolCallsOf({ toolCalls = [], toolCallsForContext = [] }: ChatAssistantMessage) {
  return (toolCalls.length > 0 ? toolCalls : toolCallsForContext).map((call) => ({
    name: call.name,
    input: call.input ?? {},
    result: toolResultOf(call) ?? toolResultOf(toolCallsForContext.find(({ id }) => id && id === call.id)),
  }));
}

/**
 * Blank results count as missing, but others are returned untrimmed.
 */
function toolResultOf(call: ChatToolCallContext | undefined): string | undefined {
  return typeof call?.result === "string" && call.result.trim() ? call.result : undefined;
}

/**
 * `JSON.stringify` omits undefined members, and the viewer falls back to an empty list.
 */
function unlessEmpty<Item>(items: Item[]): Item[] | undefined {
  return items.length > 0 ? items : undefined;
}

/**
 * A missing timestamp becomes NaN and gives an empty text instead of "Invalid Date"; 0 is a valid
 * time.
 */
function formatDate(timestamp: number | undefined): string {
  const date = new Date(timestamp ?? Number.NaN);
  if (Number.isNaN(date.getTime())) return "";
  const two = "2-digit";
  return date.toLocaleString("zh-CN", { year: "numeric", month: two, day: two, hour: two, minute: two });
}

const entities: Record<string, string> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&#39;",
};

/**
 * Quotes are included because the results also stand in attributes. Each character in the pattern
 * needs an entry in `entities`, or it would vanish.
 */
function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => entities[character] ?? "");
}

/**
 * Escapes "<!--", "<script" and "</script". The libraries have them in strings and patterns, where they would end the
 * script element too early, or keep it from ending.
 */
function asInlineScript(code: string): string {
  // Inside a string or pattern, \x3C still means "<", so the script behaves as before.
  return code.replace(/<(?=!--|\/?script)/gi, "\\x3C");
}
