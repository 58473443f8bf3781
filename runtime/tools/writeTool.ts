/*
 * Builds the agent's tool that creates a text file or replaces its whole text. A call first turns
 * away a path for which `skillFor` names a skill. The rest runs through `inTurn` under the file's
 * absolute path: check the history for unread text, read and copy the former text, write, then
 * report. What `seenFile` returns after the write goes into the result.
 */
import { readFile, stat } from "node:fs/promises";
import { lenient, makeSchema, text } from "../loop/inputSchema.ts";
import { defineTool, type Tool, textResult } from "../loop/Tool.ts";
import type { Message } from "../models/types.ts";
import { skillFor } from "./documentSkills.ts";
import { inTurn } from "./inTurn.ts";
import { lostLines } from "./lostLines.ts";
import { absolutePath, pathParameter, requireWorkingFolder } from "./paths.ts";
import { holdsUnseenText, seenFile } from "./seenFiles.ts";
import { decodeText, replaceText } from "./textFiles.ts";
import type { ToolOutput } from "./toolOutput.ts";

const parameters = makeSchema(
  {
    path: pathParameter("The file"),
    content: lenient(text("Its whole new text"), { asWritten: true, also: ["file_text"] }),
  },
  ["path", "content"],
);

/**
 * `history` is a function, so each call checks against the messages of that moment, not those
 * present when the tool was made.
 */
export function writeTool(cwd: string, output: ToolOutput, history: () => readonly Message[]): Tool {
  return defineTool({
    name: "write",
    label: "write",
    description: "Write a text file: a new one, with its folders, or in place of one that you have read.",
    parameters,
    reach: ({ path }) => ({ writes: [path] }),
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
        // A failed `stat`, as for a new file, counts as no former text.
        const found = await stat(file).catch(() => undefined);
        // Reading a pipe would never end.
        const present = found?.isFile() ? decodeText(await readFile(file)) : "";
        // Must come before `replaceText`, which overwrites what is copied here. If `present` is
        // "", `copy` is "" too, and both the sentence about the copy and the `copies` field drop
        // out.
        const copy = present && (await output.copyFile(file));
        const note = await replaceText(file, content);
        const lost = lostLines(content, present);
        const kept = copy && `. A copy of its former text: ${copy}`;
        const told = `Wrote ${content.length} characters to ${file}${note}${kept}${lost}`;
        return { ...textResult(told, await seenFile(file)), ...(copy && { copies: [copy] }) };
      });
    },
  });
}
