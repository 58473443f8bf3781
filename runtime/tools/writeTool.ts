import { type Tool, textResult } from "../loop/Tool.ts";
import type { Message } from "../models/types.ts";
import { absolutePath, requireWorkingFolder, withOnePath } from "./paths.ts";
import { holdsUnseenText, seenFile } from "./seenFiles.ts";
import { replaceText } from "./textFiles.ts";

const parameters = {
  type: "object",
  properties: {
    path: { type: "string", description: "The file" },
    content: { type: "string", description: "Its whole new text" },
  },
  required: ["path", "content"],
};

export function writeTool(cwd: string, history: () => readonly Message[]): Tool {
  return {
    name: "write",
    label: "write",
    description: "Write a text file: a new one, with its folders, or in place of one that you have read.",
    parameters,
    prepareInput: withOnePath,
    reach: ({ path }: { path: string }) => ({ writes: [path] }),
    async execute(_callId, { path, content }: { path: string; content: string }) {
      await requireWorkingFolder(cwd);
      const file = absolutePath(cwd, path);
      if (await holdsUnseenText(file, history())) {
        throw new Error(
          `${file} is there already, and "read" has not shown you its present text, perhaps the user's. Read it first: then write it with what is still needed of it, or choose another name`,
        );
      }
      await replaceText(file, content);
      return textResult(`Wrote ${content.length} characters to ${path}`, await seenFile(file));
    },
  };
}
