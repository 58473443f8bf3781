import { extensionOf } from "../../../shared/fileNames.ts";

/** What a file is shown with. */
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

const EXTENSIONS: [RendererType, string][] = [
  ["markdown", "md"],
  ["html", "html htm"],
  ["pdf", "pdf"],
  ["docx", "docx"],
  ["pptx", "pptx ppt"],
  ["xlsx", "xlsx xls csv tsv"],
  ["image", "png jpg jpeg gif svg webp ico bmp"],
  ["video", "mp4 m4v mov webm ogv"],
  ["audio", "mp3 wav m4a aac ogg oga opus flac"],
  ["unsupported", "mkv avi wmv flv mpeg mpg"],
];

const byExtension = new Map(
  EXTENSIONS.flatMap(([type, extensions]) => extensions.split(" ").map((extension) => [extension, type])),
);

export function getRendererType(filePath: string): RendererType {
  if (isPictureAddress(filePath)) return "image";
  return byExtension.get(extensionOf(filePath)) ?? "code";
}

export function isTextType(type: RendererType): boolean {
  return type === "markdown" || type === "html" || type === "code";
}

/** The chat also shows pictures that are no files. */
export function isPictureAddress(filePath: string): boolean {
  return filePath.startsWith("data:image/");
}

const MEGABYTE = 2 ** 20;

/** Larger files of these types are loaded when the user says so: the page has to take them in whole. */
export const BINARY_AUTO_LOAD_LIMITS: Partial<Record<RendererType, number>> = {
  xlsx: 20 * MEGABYTE,
  docx: 50 * MEGABYTE,
  pptx: 50 * MEGABYTE,
};
