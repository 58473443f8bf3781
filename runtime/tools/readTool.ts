import { readFile, stat } from "node:fs/promises";
import { extname } from "node:path";
import { type Tool, type ToolResult, textResult } from "../loop/Tool.ts";
import type { ImagePart } from "../models/types.ts";
import { absolutePath, withOnePath } from "./paths.ts";
import { seenContent } from "./seenFiles.ts";
import { isViewableImage, sniffImageMime } from "./sniffImageMime.ts";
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
      if (isViewableImage(mimeType)) {
        if (!seesImages) throw new Error(`${path} is a picture, and this model cannot see pictures`);
        return picture(path, { data: bytes.toString("base64"), mimeType, filePath: file });
      }
      const text = bytes.subarray(0, 5).toString("latin1") === "%PDF-" ? undefined : textIn(bytes);
      if (text === undefined) throw new Error(`${path} is no text. ${adviceFor(file)}`);
      return textResult(passage(text, Math.max(1, offset), limit), seenContent(file, found.mtimeMs, bytes));
    },
  };
}

/** Document types, each with the name of the skill that usually reads it. */
const SKILLS = new Map([
  ["pdf", "pdf"],
  ["doc", "docx"],
  ["docx", "docx"],
  ["xls", "xlsx"],
  ["xlsx", "xlsx"],
  ["ppt", "pptx"],
  ["pptx", "pptx"],
]);

function adviceFor(file: string): string {
  const skill = SKILLS.get(extname(file).slice(1).toLowerCase());
  return skill ? `The skill "${skill}" reads such files` : "Open it with a program made for its type";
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

function picture(path: string, image: Omit<ImagePart, "type">): ToolResult {
  const text = `${path} (${image.mimeType})`;
  return {
    content: [
      { type: "text", text },
      { type: "image", ...image },
    ],
  };
}
