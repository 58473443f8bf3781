import { type Tool, textResult } from "../loop/Tool.ts";
import type { Message } from "../models/types.ts";
import { absolutePath, requireWorkingFolder, withOnePath } from "./paths.ts";
import { hasUnseenChange, seenFile } from "./seenFiles.ts";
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
    description: "Write a text file: a new one, with its folders, or in place of what is there.",
    parameters,
    prepareInput: withOnePath,
    reach: ({ path }: { path: string }) => ({ writes: [path] }),
    async execute(_callId, { path, content }: { path: string; content: string }) {
      await requireWorkingFolder(cwd);
      const file = absolutePath(cwd, path);
      if (await hasUnseenChange(file, history())) {
        throw new Error(
          `${file} has been changed since you last saw it, perhaps by the user. Read it again, and keep what is new in it`,
        );
      }
      await replaceText(file, content);
      return textResult(`Wrote ${content.length} characters to ${path}`, await seenFile(file));
    },
  };
}
