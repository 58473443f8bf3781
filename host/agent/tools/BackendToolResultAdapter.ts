import { isRecord } from "../../../shared/isRecord.ts";
import { SEARCH_RESULTS_END, SEARCH_RESULTS_START } from "../../../shared/webSearch.ts";
import type { ContentItem } from "./BackendToolSpec.ts";

/** The file that holds the full text of a long result. */
export interface ToolResultArtifact {
  filePath: string;
  byteSize: number;
}

export interface AdaptedToolResult {
  modelOutput: string | ContentItem[];
  displayText: string;
}

/** How many characters of a result the chat shows, and how many the model gets. */
export const DISPLAY_LIMIT = 8_000;
export const MODEL_LIMIT = 50_000;

const CUT_MARKER = "\n…[中间内容已截断]…\n";

/** Converts a tool's result into the form for the model and the form for the chat. */
export class BackendToolResultAdapter {
  readonly #displayLimit: number;
  readonly #modelLimit: number;

  constructor(displayLimit = DISPLAY_LIMIT, modelLimit = MODEL_LIMIT) {
    this.#displayLimit = displayLimit;
    this.#modelLimit = modelLimit;
  }

  adapt(result: unknown, artifact?: ToolResultArtifact): AdaptedToolResult {
    const adapted = this.#adapt(result);
    if (!artifact) return adapted;
    const marker = `[完整工具输出已保存到 ${artifact.filePath}，${artifact.byteSize} bytes]`;
    return {
      modelOutput: withNote(adapted.modelOutput, marker),
      displayText: `${adapted.displayText}\n\n${marker}`,
    };
  }

  /**
   * Shortens a text for the chat. Search results at its beginning stay whole, because the chat reads the sources of the
   * answer from them.
   */
  forDisplay(text: string): string {
    const end = text.startsWith(SEARCH_RESULTS_START) ? Math.max(0, text.indexOf(SEARCH_RESULTS_END)) : 0;
    return text.slice(0, end) + cutMiddle(text.slice(end), this.#displayLimit);
  }

  #adapt(result: unknown): AdaptedToolResult {
    const items = contentItems(result);
    if (!items) {
      const text = resultText(result);
      return { modelOutput: cutMiddle(text, this.#modelLimit), displayText: this.forDisplay(text) };
    }
    const images = items.filter(({ type }) => type === "image").length;
    const texts = [...textsOf(items), images > 0 ? `[已向模型传递 ${images} 张图片]` : ""];
    const shown = this.forDisplay(texts.filter(Boolean).join("\n"));
    return { modelOutput: items, displayText: shown || "[工具返回了富媒体内容]" };
  }
}

/** Adds a text after the result that the model gets. */
export function withNote(output: string | ContentItem[], note: string): string | ContentItem[] {
  return typeof output === "string" ? `${output}\n\n${note}` : [...output, { type: "text", text: note }];
}

/** The result as content items; undefined if any part of it is something else. */
export function contentItems(result: unknown): ContentItem[] | undefined {
  const items = Array.isArray(result) ? result : [result];
  return items.length > 0 && items.every(isContentItem) ? items : undefined;
}

function isContentItem(value: unknown): value is ContentItem {
  return (
    isRecord(value) && (value.type === "image" || (value.type === "text" && typeof value.text === "string"))
  );
}

export function textsOf(items: readonly ContentItem[]): string[] {
  return items.flatMap((item) => (item.type === "text" ? item.text : []));
}

/** Converts a result that is no list of content items into text. */
export function resultText(result: unknown): string {
  if (typeof result === "string") return result;
  try {
    return JSON.stringify(result, undefined, 2) ?? String(result);
  } catch {
    return String(result);
  }
}

/** Shortens a text in its middle, because the end of an output often says more, such as why a command has failed. */
export function cutMiddle(text: string, limit: number): string {
  if (text.length <= limit) return text;
  const room = Math.max(0, limit - CUT_MARKER.length);
  const head = Math.ceil(room * 0.6);
  return text.slice(0, head) + CUT_MARKER + text.slice(text.length - (room - head));
}
