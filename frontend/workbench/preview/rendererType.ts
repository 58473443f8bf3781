import { extensionOf } from "../../../shared/fileNames.ts";
import { isShownByBrowser, mediaKindOf } from "../../../shared/fileTypes.ts";

/** The kind of viewer that shows a file. */
export type RendererType =
  | "markdown"
  | "html"
  | "code"
  | "pdf"
  | "docx"
  | "pptx"
  | "xlsx"
  | "image"
  | "video"
  | "audio"
  | "unsupported";

const byExtension = new Map<string, RendererType>([
  ["md", "markdown"],
  ["html", "html"],
  ["htm", "html"],
  ["pdf", "pdf"],
  ["docx", "docx"],
  ["pptx", "pptx"],
  ["ppt", "pptx"],
  ["xlsx", "xlsx"],
  ["xls", "xlsx"],
  ["csv", "xlsx"],
  ["tsv", "xlsx"],
]);

export function getRendererType(filePath: string): RendererType {
  if (isPictureAddress(filePath)) return "image";
  const kind = mediaKindOf(filePath);
  if (kind) return isShownByBrowser(filePath) ? kind : "unsupported";
  return byExtension.get(extensionOf(filePath)) ?? "code";
}

export function isTextType(type: RendererType): boolean {
  return type === "markdown" || type === "html" || type === "code";
}

/** Whether the path is in fact a picture's data address: the chat also shows pictures that are no files. */
export function isPictureAddress(filePath: string): boolean {
  return filePath.startsWith("data:image/");
}

const MEGABYTE = 2 ** 20;

/** Larger files of these types are loaded only if the user asks: the page has to hold the whole file in memory. */
export const BINARY_AUTO_LOAD_LIMITS: Partial<Record<RendererType, number>> = {
  xlsx: 20 * MEGABYTE,
  docx: 50 * MEGABYTE,
  pptx: 50 * MEGABYTE,
};
