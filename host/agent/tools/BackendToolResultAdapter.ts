import { isRecord } from "../../../shared/isRecord.ts";
import { SEARCH_RESULTS_END, SEARCH_RESULTS_START } from "../../../shared/webSearch.ts";
import type { ContentItem } from "./BackendToolSpec.ts";

/** Where the whole of a long result can be read. */
export interface ToolResultArtifact {
  filePath: string;
  byteSize: number;
}

export interface AdaptedToolResult {
  modelOutput: string | ContentItem[];
  displayText: string;
}

/** In characters. */
export const DISPLAY_LIMIT = 8_000;
export const MODEL_LIMIT = 50_000;

const CUT_MARKER = "\n…[中间内容已截断]…\n";

/** Gives a tool's result the two forms in which the model and the chat get it. */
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

  /** As much of a text as the chat shows. The sources of an answer, which it reads from the head, stay whole. */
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

/** Adds a text behind what the model gets. */
export function withNote(output: string | ContentItem[], note: string): string | ContentItem[] {
  return typeof output === "string" ? `${output}\n\n${note}` : [...output, { type: "text", text: note }];
}

/** Nothing when the result is not made of content items alone. */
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

/** A result that is no list of content items, as a text. */
export function resultText(result: unknown): string {
  if (typeof result === "string") return result;
  try {
    return JSON.stringify(result, undefined, 2) ?? String(result);
  } catch {
    return String(result);
  }
}

/** The end of an output often says more than its middle. */
export function cutMiddle(text: string, limit: number): string {
  if (text.length <= limit) return text;
  const room = Math.max(0, limit - CUT_MARKER.length);
  const head = Math.ceil(room * 0.6);
  return text.slice(0, head) + CUT_MARKER + text.slice(text.length - (room - head));
}
