import { readFile, stat } from "node:fs/promises";
import { type Tool, type ToolResult, textResult } from "../loop/Tool.ts";
import { absolutePath, withOnePath } from "./paths.ts";
import { isViewableImage, LARGEST_VIEWABLE_IMAGE, sniffImageMime } from "./sniffImageMime.ts";
import { textIn } from "./textFiles.ts";
import { excerpt } from "./toolOutput.ts";

const LARGEST_TEXT = 100 * 2 ** 20;

const parameters = {
  type: "object",
  properties: {
    path: { type: "string", description: "The file" },
    offset: { type: "integer", minimum: 0, description: "First line to show, counted from 1" },
    limit: { type: "integer", minimum: 1, description: "Number of lines" },
  },
  required: ["path"],
};

interface ReadInput {
  path: string;
  offset?: number;
  limit?: number;
}

export function readTool(cwd: string, seesImages: boolean): Tool {
  return {
    name: "read",
    label: "read",
    description:
      "Read a file: a text, or a picture (PNG, JPEG, GIF, WebP). Long texts come in parts; go on with offset.",
    parameters,
    prepareInput: withOnePath,
    reach: ({ path }: ReadInput) => ({ reads: [path] }),
    async execute(_callId, { path, offset = 1, limit }: ReadInput) {
      const file = absolutePath(cwd, path);
      const found = await stat(file);
      if (found.isDirectory()) throw new Error(`${path} is a folder. Use ls on it`);
      if (!found.isFile()) throw new Error(`${path} is no ordinary file`);
      if (found.size > LARGEST_TEXT) throw new Error(`${path} has ${found.size} bytes. Use a command on it`);
      const bytes = await readFile(file);
      const mimeType = sniffImageMime(bytes);
      if (isViewableImage(mimeType)) return picture(path, bytes, mimeType, seesImages);
      const text = textIn(bytes);
      if (text === undefined) throw new Error(`${path} is no text. Open it with a program made for its type`);
      return textResult(passage(text, Math.max(1, offset), limit));
    },
  };
}

function passage(text: string, offset: number, limit: number | undefined): string {
  const lines = text.replace(/\r?\n$/, "").split(/\r?\n/);
  if (offset > lines.length) throw new Error(`The file ends at line ${lines.length}`);
  const asked = lines.slice(offset - 1, limit === undefined ? undefined : offset - 1 + limit);
  const shown = excerpt(asked.join("\n"), "start");
  const last = offset - 1 + shown.last;
  if (shown.isCut && (asked[shown.last - 1] as string).length > shown.text.length) {
    return `${shown.text}\n\n[Showing lines ${last}-${last} of ${lines.length}, and only the beginning of that very long line. Get the rest with a command]`;
  }
  if (last === lines.length) return shown.text;
  return `${shown.text}\n\n[Showing lines ${offset}-${last} of ${lines.length}. Go on with offset ${last + 1}]`;
}

function picture(path: string, bytes: Buffer, mimeType: string, seesImages: boolean): ToolResult {
  if (!seesImages) throw new Error(`${path} is a picture, and this model cannot see pictures`);
  if (bytes.length > LARGEST_VIEWABLE_IMAGE)
    throw new Error(`${path} is too large to look at. Make a smaller copy first`);
  const image = { type: "image" as const, data: bytes.toString("base64"), mimeType };
  return { content: [{ type: "text", text: `${path} (${mimeType})` }, image] };
}
