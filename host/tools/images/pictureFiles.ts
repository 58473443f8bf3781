import { randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { ImagePart } from "../../../runtime/models/types.ts";
import { type ImageMime, sniffImageMime } from "../../../runtime/tools/sniffImageMime.ts";
import { extensionForMime } from "../../../shared/fileTypes.ts";
import { MAX_IMAGE_SIZE } from "../../conversations/outputs/maxImageSize.ts";
import { TOO_LARGE } from "./ImageHttp.ts";

const LONGEST_STEM = 100;

export interface GeneratedImage {
  bytes: Buffer;
  mimeType: ImageMime;
  filePath: string;
}

/** A picture in a tool's result. */
export interface ImageBlock {
  type: "image";
  image: { data: string; mediaType: string };
  detail: "auto";
  filePath: string;
}

export function extensionFor(mimeType: ImagePart["mimeType"]): string {
  return extensionForMime(mimeType) ?? mimeType.replace("image/", "");
}

/**
 * Saves a picture under a name that is free, so that no file is overwritten. Returns undefined if the bytes are no
 * picture but, for example, an error page.
 */
export async function saveImage(
  bytes: Buffer,
  folder: string,
  name?: string,
): Promise<GeneratedImage | undefined> {
  if (bytes.length > MAX_IMAGE_SIZE) throw new Error(TOO_LARGE);
  const mimeType = sniffImageMime(bytes);
  if (!mimeType) return undefined;
  const stem = name === undefined ? `generated-${Date.now()}-${randomUUID().slice(0, 8)}` : safeStem(name);
  for (let version = 1; ; version++) {
    const filePath = join(folder, `${stem}${version > 1 ? `-v${version}` : ""}.${extensionFor(mimeType)}`);
    try {
      await writeFile(filePath, bytes, { flag: "wx" });
      return { bytes, mimeType, filePath };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    }
  }
}

function safeStem(name: string): string {
  const stem = name
    .trim()
    // Remove the extension: it is chosen by the picture's real type, whatever the name says.
    .replace(/\.(png|jpe?g|webp|gif)$/i, "")
    .replace(/[\\/:*?"<>|]+/g, "-")
    .replace(/\s+/g, "_");
  return [...stem].slice(0, LONGEST_STEM).join("") || "image";
}

export function imageBlock({ bytes, mimeType, filePath }: GeneratedImage): ImageBlock {
  const image = { data: bytes.toString("base64"), mediaType: mimeType };
  return { type: "image", image, detail: "auto", filePath };
}
