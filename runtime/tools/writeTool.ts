import { lenient, makeSchema, text } from "../loop/inputSchema.ts";
import { defineTool, type Tool, textResult } from "../loop/Tool.ts";
import type { Message } from "../models/types.ts";
import { absolutePath, pathParameter, requireWorkingFolder } from "./paths.ts";
import { holdsUnseenText, seenFile } from "./seenFiles.ts";
import { replaceText } from "./textFiles.ts";

const parameters = makeSchema(
  {
    path: pathParameter("The file"),
    content: lenient(text("Its whole new text"), { asWritten: true, also: ["text", "file_text"] }),
  },
  ["path", "content"],
);

export function writeTool(cwd: string, history: () => readonly Message[]): Tool {
  return defineTool({
    name: "write",
    label: "write",
    description: "Write a text file: a new one, with its folders, or in place of one that you have read.",
    parameters,
    reach: ({ path }) => ({ writes: [path] }),
    async execute(_callId, { path, content }) {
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
  });
}
