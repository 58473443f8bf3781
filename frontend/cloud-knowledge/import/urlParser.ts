import { llmCall } from "../../settings/modelAdapter/llmCall.ts";
import { fetchUrlBytes } from "../../shell/desktopBridge/outsideFetch.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { cloudKnowledgeTexts } from "../../shell/i18n/texts/cloudKnowledge.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { chunkTexts } from "./chunkTexts.ts";
import { decodePage, extractContent, stripHtml, withoutGaps } from "./pageText.ts";

const log = createLogger("urlParser");

const RENDER_TIMEOUT_MS = 5000;
const FETCH_TIMEOUT_MS = 15_000;
const MAX_TOKENS = 4096;
/** A text of up to this many characters is no paragraph, but a word of a menu or a page number. */
const LONGEST_SCRAP = 10;
const SEPARATOR = "---";

const SYSTEM = `你是网页内容提炼助手。以下是网页的正文内容，请整理为结构化段落。

按主题自然分段，所有实质性信息全部保留。

格式：
- 每段用 "${SEPARATOR}" 分隔
- 第一行为标题（使用网页标题或根据内容提炼）
- 每段约 400-500 字`;

export type ParsedWebContent =
  | {
      /**
       * "llm": the model has written the sections. "fallback" and "direct": they are the page's own paragraphs, because
       * the model has failed or the user did not want it.
       */
      mode: "llm" | "fallback" | "direct";
      title: string;
      texts: string[];
      /** Undefined when the page came from a file. */
      sourceUrl: string | undefined;
    }
  | { mode: "error"; error: string };

/** The HTML of a page after its scripts have run. If the page cannot be rendered, its HTML as the server sends it. */
export async function fetchWebContent(
  url: string,
): Promise<{ content: string; error?: undefined } | { content?: undefined; error: string }> {
  const rendered = await tryRenderPage(url);
  if (rendered) return { content: rendered };
  try {
    return { content: decodePage((await fetchUrlBytes(url, FETCH_TIMEOUT_MS)).data) };
  } catch (error) {
    return { error: (error as Error).message || texts().errorWebUnreachable };
  }
}

async function tryRenderPage(url: string): Promise<string | undefined> {
  try {
    return await window.__TAVOAGENT_BACKEND__?.renderPage(url, RENDER_TIMEOUT_MS);
  } catch {
    return undefined;
  }
}

export async function readHtmlFile(file: File): Promise<string> {
  try {
    return decodePage(new Uint8Array(await file.arrayBuffer()));
  } catch (cause) {
    throw new Error(texts().errorFileReadFailed, { cause });
  }
}

/** Has the model put the page's text into sections. Without a usable answer, the page's own paragraphs are taken. */
export async function parseContentWithLLM(
  html: string,
  sourceUrl?: string,
  signal?: AbortSignal,
): Promise<ParsedWebContent> {
  try {
    const article = extractContent(html);
    const body = article?.textContent || withoutGaps(stripHtml(html));
    if (!body) return { mode: "error", error: texts().emptyContent };
    const messages = [{ role: "user", content: body } as const];
    const { text: reply, isCutOff } = await llmCall({
      system: SYSTEM,
      messages,
      maxTokens: MAX_TOKENS,
      signal,
    });
    // The model has to write the whole page anew. If its answer was cut off, the end of a long page is missing.
    const sections = isCutOff ? [] : sectionsOf(reply);
    if (sections.length === 0) return fallbackParse(html, sourceUrl);
    const title = firstLineOf(reply).trim() || article?.title || texts().untitledDocument;
    return { mode: "llm", title, texts: chunkTexts(sections), sourceUrl };
  } catch (error) {
    if (!signal?.aborted) log.warn("LLM parse failed, falling back to raw text:", error);
    return fallbackParse(html, sourceUrl);
  }
}

function firstLineOf(reply: string): string {
  return reply.split("\n", 1)[0] as string;
}

/** The sections of the model's answer, without the title in its first line. */
function sectionsOf(reply: string): string[] {
  const [first = "", ...others] = reply.split(`\n${SEPARATOR}\n`);
  const opening = first.slice(firstLineOf(reply).length).trim();
  if (others.length === 0) return opening ? [opening] : [];
  return [opening, ...others.map((section) => section.trim())].filter(isParagraph);
}

function fallbackParse(
  html: string,
  sourceUrl: string | undefined,
  mode: "fallback" | "direct" = "fallback",
): ParsedWebContent {
  const article = extractContent(html);
  const text = article?.textContent || stripHtml(html);
  if (!text) return { mode: "error", error: texts().emptyContent };
  const paragraphs = text
    .split(/\n\s*\n/)
    .map((paragraph) => paragraph.trim())
    .filter(isParagraph);
  return {
    mode,
    title: article?.title || titleFor(sourceUrl),
    texts: chunkTexts(paragraphs.length > 0 ? paragraphs : [text]),
    sourceUrl,
  };
}

export function parseContentDirect(html: string, sourceUrl?: string): ParsedWebContent {
  return fallbackParse(html, sourceUrl, "direct");
}

function titleFor(sourceUrl: string | undefined): string {
  if (!sourceUrl || !URL.canParse(sourceUrl)) return texts().untitledDocument;
  return format(texts().webContentTitle, { host: new URL(sourceUrl).hostname });
}

function isParagraph(text: string): boolean {
  return text.length > LONGEST_SCRAP;
}

function texts() {
  return getTexts(cloudKnowledgeTexts).urlParse;
}
