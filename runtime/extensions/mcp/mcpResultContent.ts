import type { CallToolResult, ContentBlock } from "@modelcontextprotocol/client";
import { isModelPicture } from "../../../shared/fileTypes.ts";
import type { ImagePart } from "../../models/types.ts";
import { sniffImageMime } from "../../tools/sniffImageMime.ts";

/** An MCP server's answer as text and pictures, the two forms that a model can take. */
export function mcpResultContent({ content = [], structuredContent }: CallToolResult): {
  text: string;
  images: ImagePart[];
} {
  const parts = content.map(partOf);
  const texts = parts.filter((part) => typeof part === "string");
  if (structuredContent) {
    const json = JSON.stringify(structuredContent);
    const [name = ""] = Object.keys(structuredContent);
    // Most servers repeat `structuredContent` as a text part: either the whole JSON, or only the value of its one
    // member. Then the model needs no second copy.
    const isSent = (text: string) => compactJson(text) === json || JSON.stringify({ [name]: text }) === json;
    if (!texts.some(isSent)) texts.push(json);
  }
  return { text: texts.join("\n"), images: parts.filter((part) => typeof part !== "string") };
}

function partOf(block: ContentBlock): string | ImagePart {
  switch (block.type) {
    case "text":
      return block.text;
    case "image":
      return pictureIn(block.data) ?? `[A picture that cannot be shown: ${block.mimeType}]`;
    case "audio":
      return `[Audio that cannot be played: ${block.mimeType}]`;
    case "resource_link":
      return `[Resource ${block.uri}] ${block.description ?? block.name}`;
    case "resource": {
      const { resource } = block;
      if ("text" in resource) return `[Resource ${resource.uri}]\n${resource.text}`;
      return pictureIn(resource.blob) ?? `[Resource ${resource.uri}: ${resource.mimeType ?? "binary data"}]`;
    }
  }
}

function pictureIn(base64: string): ImagePart | undefined {
  const bytes = Buffer.from(base64, "base64");
  const mimeType = sniffImageMime(bytes);
  if (!isModelPicture(mimeType)) return undefined;
  return { type: "image", data: bytes.toString("base64"), mimeType };
}

function compactJson(text: string): string | undefined {
  try {
    return JSON.stringify(JSON.parse(text));
  } catch {
    return undefined;
  }
}
