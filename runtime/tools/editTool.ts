import { stat } from "node:fs/promises";
import { runAside } from "../aside/runAside.ts";
import { flag, lenient, makeSchema, text } from "../loop/inputSchema.ts";
import { defineTool, type Tool, textResult } from "../loop/Tool.ts";
import type { Message } from "../models/types.ts";
import { inTurn } from "./inTurn.ts";
import { absolutePath, pathParameter } from "./paths.ts";
import { type Replaced, replacePassage } from "./replacePassage.ts";
import { holdsUnseenText } from "./seenFiles.ts";
import { LARGEST_AT_ONCE } from "./textFiles.ts";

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
    reach: ({ path }) => ({ writes: [path] }),
    async execute(_callId, { path, old_text, new_text, replace_all = false }) {
      if (old_text === new_text) throw new Error("new_text says the same as old_text");
      const file = absolutePath(cwd, path);
      return inTurn(file, async () => {
        // If somebody has changed other parts of the file, the model still has not seen them after this edit. Then the
        // result must not count the file as seen.
        const isKnown = !(await holdsUnseenText(file, history()));
        const replacement = { file, path, old_text, new_text, replace_all };
        const { size } = await stat(file);
        const { count, line, note, seen } =
          size > LARGEST_AT_ONCE
            ? await runAside<Replaced>(new URL("./editWorker.ts", import.meta.url), replacement)
            : await replacePassage(replacement);
        const place = count === 1 ? `at line ${line}` : `in ${count} places, from line ${line}`;
        return textResult(`Changed ${path} ${place}${note}`, isKnown ? seen : undefined);
      });
    },
  });
}
