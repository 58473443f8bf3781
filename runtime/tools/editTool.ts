import { type Tool, textResult } from "../loop/Tool.ts";
import type { Message } from "../models/types.ts";
import { absolutePath, withOnePath } from "./paths.ts";
import { hasUnseenChange, seenFile } from "./seenFiles.ts";
import { readExactText, replaceText } from "./textFiles.ts";

const parameters = {
  type: "object",
  properties: {
    path: { type: "string", description: "The file" },
    old_text: { type: "string", minLength: 1, description: "The exact passage to replace, blanks included" },
    new_text: { type: "string", description: "What stands there afterwards" },
    replace_all: { type: "boolean", description: "Replace every occurrence, not the only one" },
  },
  required: ["path", "old_text", "new_text"],
};

interface EditInput {
  path: string;
  old_text: string;
  new_text: string;
  replace_all?: boolean;
}

export function editTool(cwd: string, history: () => readonly Message[]): Tool {
  return {
    name: "edit",
    label: "edit",
    description:
      "Replace a passage of a text file. The passage must stand there exactly once, unless replace_all is set.",
    parameters,
    prepareInput: withOnePath,
    reach: ({ path }: EditInput) => ({ writes: [path] }),
    async execute(_callId, { path, old_text, new_text, replace_all = false }: EditInput) {
      if (old_text === new_text) throw new Error("new_text says the same as old_text");
      const file = absolutePath(cwd, path);
      const text = await readExactText(file);
      // Models write "\n" whatever the file has.
      const inFileEnds = (passage: string) =>
        /^[^\n]*\r\n/.test(text) ? passage.replaceAll(/\r?\n/g, "\r\n") : passage;
      const pieces = text.split(inFileEnds(old_text));
      const count = pieces.length - 1;
      if (count === 0) throw new Error(`old_text does not stand in ${path}. Read the file again`);
      if (count > 1 && !replace_all) {
        throw new Error(`old_text stands in ${path} ${count} times. Add lines around it, or set replace_all`);
      }
      // The model still has not seen what somebody has changed elsewhere in the file.
      const isKnown = !(await hasUnseenChange(file, history()));
      await replaceText(file, pieces.join(inFileEnds(new_text)));
      const line = (pieces[0] as string).split("\n").length;
      return textResult(
        count === 1
          ? `Changed ${path} at line ${line}`
          : `Changed ${path} in ${count} places, from line ${line}`,
        isKnown ? await seenFile(file) : undefined,
      );
    },
  };
}
