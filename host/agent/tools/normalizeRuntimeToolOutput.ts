/*
 * Turns whatever a tool returned into text and image items. A list is converted element by
 * element, any other value as a single element. Elements that give nothing are dropped, and one
 * empty text stands in if none is left.
 */
import { isRecord } from "../../../shared/isRecord.ts";
import { resultText } from "./BackendToolResultAdapter.ts";
import type { ContentItem } from "./BackendToolSpec.ts";

/** Converts any tool result into content items, at least one, because some vendors refuse an empty result. */
export function normalizeRuntimeToolOutput(value: unknown): ContentItem[] {
  const items = (Array.isArray(value) ? value : [value]).flatMap((element) => contentItem(element) ?? []);
  return items.length > 0 ? items : [{ type: "text", text: "" }];
}

function contentItem(element: unknown): ContentItem | undefined {
  if (!isRecord(element)) {
    const text = element === undefined ? "" : resultText(element);
    return text ? { type: "text", text } : undefined;
  }
  if (element.type === "text" && typeof element.text === "string")
    return { type: "text", text: element.text };
  if (element.type === "image") {
    if (typeof element.image === "string") return imageOfDataUrl(element.image);
    // The picture is either nested, as { image: { data, mediaType } }, or flat, as { data,
    // mimeType }.
    const { data, mimeType } = isRecord(element.image)
      ? { data: element.image.data, mimeType: element.image.mediaType }
      : element;
    const base64 = data instanceof Uint8Array ? Buffer.from(data).toString("base64") : data;
    if (typeof base64 === "string" && typeof mimeType === "string") {
      const { filePath } = element;
      return { type: "image", data: base64, mimeType, ...(typeof filePath === "string" && { filePath }) };
    }
  }
  // Records of any other shape, also images without usable data or type, are written out as text.
  return { type: "text", text: resultText(element) };
}

function imageOfDataUrl(url: string): ContentItem | undefined {
  // "data:image/png;base64,AAAA" gives "image/png" and "AAAA". The `s` flag lets the data contain
  // line breaks.
  const [, mimeType, data] = /^data:([^;,]+);base64,(.+)$/s.exec(url) ?? [];
  return mimeType && data ? { type: "image", data, mimeType } : undefined;
}
