import { randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { ImagePart } from "../../../runtime/models/types.ts";
import {
  type ImageMime,
  LARGEST_VIEWABLE_IMAGE,
  sniffImageMime,
} from "../../../runtime/tools/sniffImageMime.ts";
import { IMAGE_EXTENSIONS, MAX_IMAGE_SIZE } from "../../conversations/outputs/imageTypes.ts";
import { TOO_LARGE } from "./ImageHttp.ts";

const LONGEST_STEM = 100;

/** Vendors scale larger pictures down themselves. */
const LONGEST_VIEWED_SIDE = 2_048;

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
}

export function extensionFor(mimeType: ImagePart["mimeType"]): string {
  return IMAGE_EXTENSIONS.get(mimeType) ?? mimeType.replace("image/", "");
}

/** Never over another file. Saves nothing of bytes that are no picture, such as an error page. */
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
    .replace(/[\\/:*?"<>|]+/g, "-")
    .replace(/\s+/g, "_");
  return [...stem].slice(0, LONGEST_STEM).join("") || "image";
}

/** One that is too large for the vendors goes as a smaller copy: it would stay in the session and fail every turn. */
export async function imageBlock(bytes: Buffer, mimeType: string): Promise<ImageBlock> {
  const isLarge = bytes.length > LARGEST_VIEWABLE_IMAGE;
  const data = (isLarge ? await smallerCopy(bytes) : bytes).toString("base64");
  return { type: "image", image: { data, mediaType: isLarge ? "image/jpeg" : mimeType }, detail: "auto" };
}

async function smallerCopy(bytes: Buffer): Promise<Buffer> {
  const { default: sharp } = await import("sharp");
  return sharp(bytes)
    .autoOrient()
    .resize(LONGEST_VIEWED_SIDE, LONGEST_VIEWED_SIDE, { fit: "inside", withoutEnlargement: true })
    .flatten({ background: "white" })
    .jpeg()
    .toBuffer();
}
