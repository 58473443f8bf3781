import { readdir } from "node:fs/promises";
import { entryKind } from "../files/entryKind.ts";
import { makeSchema } from "../loop/inputSchema.ts";
import { defineTool, type Tool } from "../loop/Tool.ts";
import { absolutePath, pathParameter } from "./paths.ts";
import type { ToolOutput } from "./toolOutput.ts";

const parameters = makeSchema({
  path: pathParameter("The folder; the working folder when left out"),
  limit: { type: "integer", minimum: 1, description: "Most names to list" },
});

export function lsTool(cwd: string, output: ToolOutput): Tool {
  return defineTool({
    name: "ls",
    label: "ls",
    description: "List what a folder holds, by name. Folders end in a slash.",
    parameters,
    reach: ({ path = "." }) => ({ reads: [path] }),
    async execute(callId, { path = ".", limit }) {
      const entries = await readdir(absolutePath(cwd, path), { withFileTypes: true });
      const names: string[] = [];
      // One by one: if the drive stops answering, many calls at once would block all of Node.js's threads for files.
      for (const entry of entries) {
        names.push((await entryKind(entry)).isDirectory() ? `${entry.name}/` : entry.name);
      }
      names.sort();
      const more = names.length - (limit ?? names.length);
      const lines = more > 0 ? [...names.slice(0, limit), `(and ${more} more)`] : names;
      return output.result(callId, lines.join("\n") || "(empty folder)");
    },
  });
}
