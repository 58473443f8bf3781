import { basename } from "node:path";
import { lenient, makeSchema } from "../loop/inputSchema.ts";
import { defineTool, type Tool } from "../loop/Tool.ts";
import type { Message } from "../models/types.ts";
import { followCommand } from "./followCommand.ts";
import { notesOnChange } from "./notesOnChange.ts";
import { runCommand } from "./runCommand.ts";
import type { ToolOutput } from "./toolOutput.ts";

/** So that a command which waits for something that never comes cannot hold up an unattended run for ever. */
const USUAL_TIMEOUT_S = 600;

/** Models that see a Windows path would else write it as they have seen it, and bash drops its backslashes. */
const BASH = process.platform === "win32" ? 'the bash of Git for Windows, which wants "/" in paths' : "bash";

const parameters = makeSchema(
  {
    command: lenient({ type: "string", minLength: 1, description: "The command line" }, { also: ["cmd"] }),
    timeout: {
      type: "number",
      minimum: 0.1,
      maximum: 86_400,
      description: `Seconds after which the command is ended; ${USUAL_TIMEOUT_S} when left out`,
    },
  },
  ["command"],
);

export function bashTool(
  cwd: string,
  shell: string,
  output: ToolOutput,
  history: () => readonly Message[],
): Tool {
  return defineTool({
    name: "bash",
    label: "bash",
    description: `Run a command line in the working folder with ${BASH}. Nobody can answer its questions. mv replaces files only with -f.`,
    parameters,
    reach: ({ command }) => ({ runs: [command], hears: true }),
    async execute(callId, { command, timeout = USUAL_TIMEOUT_S }, signal) {
      const { result, details, changed, notes } = await followCommand(
        command,
        { cwd, history: history(), keepCopy: output.copyFile, signal },
        () => runCommand(command, { shell, cwd, timeoutMs: timeout * 1_000, signal }),
      );
      const { exitCode, endedBecause } = result;
      let problem = "";
      if (endedBecause) problem = `[The command was ended: ${endedBecause}]`;
      else if (exitCode !== 0)
        problem = `[The command failed with ${exitCode ? `code ${exitCode}` : "a signal"}]`;
      const names = changed.map(({ file }) => basename(file)).join(", ");
      if (problem && names)
        problem += `\n\n[By then it had changed ${names}: look at what is done before you run it again]`;
      const text = [result.output.trimEnd(), problem, ...changed.flatMap(notesOnChange), ...notes]
        .filter(Boolean)
        .join("\n\n");
      return {
        ...(await output.result(callId, text || "(no output)", "end")),
        details,
        // The user's own, which he may not expect to be another now.
        files: changed.flatMap(({ file, found, now }) => (found && now ? file : [])),
        isError: problem !== "",
      };
    },
  });
}
