import { readFile, stat } from "node:fs/promises";
import { isMissing } from "../files/atomicFile.ts";
import { lenient, makeSchema, text } from "../loop/inputSchema.ts";
import { defineTool, type Tool, textResult } from "../loop/Tool.ts";
import type { Message } from "../models/types.ts";
import { skillFor } from "./documentSkills.ts";
import { inTurn } from "./inTurn.ts";
import { leavesOutLines } from "./leavesOutLines.ts";
import { lostLines } from "./lostLines.ts";
import { absolutePath, pathParameter, requireWorkingFolder } from "./paths.ts";
import { holdsUnseenText, seenFile } from "./seenFiles.ts";
import { decodeText, replaceText } from "./textFiles.ts";

const parameters = makeSchema(
  {
    path: pathParameter("The file"),
    content: lenient(text("Its whole new text"), { asWritten: true, also: ["file_text"] }),
  },
  ["path", "content"],
);

export function writeTool(cwd: string, history: () => readonly Message[]): Tool {
  return defineTool({
    name: "write",
    label: "write",
    description: "Write a text file: a new one, with its folders, or in place of one that you have read.",
    parameters,
    reach: ({ path, content }) => ({
      writes: [path],
      replaces: async () => ({ was: (await presentText(absolutePath(cwd, path))) ?? "", now: content }),
    }),
    async execute(_callId, { path, content }) {
      await requireWorkingFolder(cwd);
      const file = absolutePath(cwd, path);
      const skill = skillFor(file);
      if (skill) {
        throw new Error(
          `This writes plain text, which nobody could open as ${path}. Use the skill "${skill}"`,
        );
      }
      return inTurn(file, async () => {
        if (await holdsUnseenText(file, history())) {
          throw new Error(
            `${file} is there already, and "read" has not shown you all of its present text, perhaps the user's. Read it first: then write it with what is still needed of it, change it with "edit", or choose another name`,
          );
        }
        const present = await presentText(file);
        if (leavesOutLines(content, present ?? "")) {
          throw new Error(
            `Not written: a note in content stands for lines of ${path} that would be gone. Change only what is to change, with "edit"`,
          );
        }
        const note = await replaceText(file, content);
        const details = { ...(await seenFile(file)), isNew: present === undefined };
        const lost = lostLines(content, present ?? "");
        return textResult(`Wrote ${content.length} characters to ${file}${note}${lost}`, details);
      });
    },
  });
}

/** Empty for a pipe: to read one would wait for ever. */
async function presentText(file: string): Promise<string | undefined> {
  const found = await stat(file).catch((error) => {
    if (!isMissing(error)) throw error;
  });
  if (!found) return undefined;
  return found.isFile() ? decodeText(await readFile(file)) : "";
}
