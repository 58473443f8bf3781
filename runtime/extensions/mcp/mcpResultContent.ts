import type { CallToolResult, ContentBlock } from "@modelcontextprotocol/client";
import { extensionForMime, fileKindOf, isModelPicture } from "../../../shared/fileTypes.ts";
import { percentDecoded } from "../../../shared/percentDecoded.ts";
import type { ImagePart } from "../../models/types.ts";
import { fingerprint } from "../../tools/fingerprint.ts";
import { sniffImageMime } from "../../tools/sniffImageMime.ts";

interface ReturnedFile {
  name?: string;
  mimeType: string | undefined;
  base64: string;
}

interface McpResultContent {
  text: string;
  /** A line for each file, with its path. */
  fileNotes: string[];
  /** The paths of all but the pictures. */
  files: string[];
  images: ImagePart[];
}

/** A server's answer in the forms that a model takes: what is no text is kept as a file, and pictures are shown too. */
export async function mcpResultContent(
  { content = [], structuredContent }: CallToolResult,
  keepFile: (name: string, bytes: Buffer) => Promise<string>,
): Promise<McpResultContent> {
  const texts: string[] = [];
  const fileNotes: string[] = [];
  const files: string[] = [];
  const images: ImagePart[] = [];
  for (const block of content) {
    const part = partOf(block);
    if (typeof part === "string") {
      texts.push(part);
      continue;
    }
    const bytes = Buffer.from(part.base64, "base64");
    const pictureType = sniffImageMime(bytes);
    const name = withExtension(part.name ?? fingerprint(bytes), pictureType ?? part.mimeType);
    try {
      const path = await keepFile(name, bytes);
      fileNotes.push(`[File: ${path}]`);
      if (!isModelPicture(pictureType)) files.push(path);
    } catch (error) {
      // The server has done its work, and must not do it again for want of a place.
      fileNotes.push(`[The file ${name} could not be kept: ${(error as Error).message}]`);
    }
    if (isModelPicture(pictureType)) {
      images.push({ type: "image", data: bytes.toString("base64"), mimeType: pictureType });
    }
  }
  if (structuredContent !== undefined) {
    const json = JSON.stringify(structuredContent);
    // Most servers send the same once more as a text.
    if (!texts.some((text) => compactJson(text) === json)) texts.push(json);
  }
  return { text: texts.join("\n"), fileNotes, files, images };
}

function partOf(block: ContentBlock): string | ReturnedFile {
  switch (block.type) {
    case "text":
      return block.text;
    case "image":
    case "audio":
      return { mimeType: block.mimeType, base64: block.data };
    case "resource_link":
      return `[resource: ${block.uri}] ${block.description ?? block.name}`;
    case "resource": {
      const { resource } = block;
      if ("text" in resource) return `[Resource ${resource.uri}]\n${resource.text}`;
      const name = percentDecoded(resource.uri.replace(/[?#].*$/s, ""));
      return { name, mimeType: resource.mimeType, base64: resource.blob };
    }
  }
}

function withExtension(name: string, mimeType = ""): string {
  const extension = extensionForMime(mimeType);
  return extension && !fileKindOf(name) ? `${name}.${extension}` : name;
}

function compactJson(text: string): string | undefined {
  try {
    return JSON.stringify(JSON.parse(text));
  } catch {
    return undefined;
  }
}
