import { readFile, stat } from "node:fs/promises";
import { runAside } from "../aside/runAside.ts";
import { flag, lenient, makeSchema, text } from "../loop/inputSchema.ts";
import { defineTool, type Tool, textResult } from "../loop/Tool.ts";
import type { Message } from "../models/types.ts";
import { inTurn } from "./inTurn.ts";
import { absolutePath, pathParameter } from "./paths.ts";
import { type Replaced, replacePassage } from "./replacePassage.ts";
import { holdsUnseenText } from "./seenFiles.ts";
import { decodeText, LARGEST_AT_ONCE } from "./textFiles.ts";

const parameters = makeSchema(
  {
    path: pathParameter("The file"),
    old_text: lenient(
      { type: "string", minLength: 1, description: "The exact passage to replace, blanks included" },
      { asWritten: true, also: ["old_string", "old_str"] },
    ),
    new_text: lenient(text("What stands there afterwards"), {
      asWritten: true,
      also: ["new_string", "new_str"],
    }),
    replace_all: flag("Replace every occurrence, not the only one"),
  },
  ["path", "old_text", "new_text"],
);

export function editTool(cwd: string, history: () => readonly Message[]): Tool {
  return defineTool({
    name: "edit",
    label: "edit",
    description: "Replace a passage of a text file that stands there exactly once, or each with replace_all.",
    parameters,
    reach: ({ path, old_text, new_text }) => ({
      writes: [path],
      replaces: async () => {
        const [before, after] = await restOfLines(absolutePath(cwd, path), old_text);
        return { was: before + old_text + after, now: before + new_text + after };
      },
    }),
    async execute(_callId, { path, old_text, new_text, replace_all = false }) {
      if (old_text === new_text) throw new Error("new_text says the same as old_text");
      const file = absolutePath(cwd, path);
      return inTurn(file, async () => {
        // The model still has not seen what somebody has changed elsewhere in the file.
        const isKnown = !(await holdsUnseenText(file, history()));
        const replacement = { file, path, old_text, new_text, replace_all };
        const { size } = await stat(file);
        const replaced =
          size > LARGEST_AT_ONCE
            ? await runAside<Replaced>(new URL("./editWorker.ts", import.meta.url), replacement)
            : await replacePassage(replacement);
        return textResult(wordsFor(path, replaced), isKnown ? replaced.seen : undefined);
      });
    },
  });
}

function wordsFor(path: string, { count, line, note }: Replaced): string {
  if (count === 0) return `Nothing to change: new_text stands in ${path} already, at line ${line}`;
  if (count === 1) return `Changed ${path} at line ${line}${note}`;
  return `Changed ${path} in ${count} places, from line ${line}${note}`;
}

/** What stands before and behind a passage tells whose address it is. */
async function restOfLines(file: string, passage: string): Promise<[string, string]> {
  const { size } = await stat(file);
  const text = size > LARGEST_AT_ONCE ? "" : decodeText(await readFile(file)).replaceAll("\r\n", "\n");
  const [before = "", after] = text.split(passage, 2);
  if (after === undefined) return ["", ""];
  // A file can be a single line.
  return [before.slice(-300).replace(/^.*\n/s, ""), after.slice(0, 300).replace(/\n.*/s, "")];
}
