import { basename } from "node:path";
import { lenient, makeSchema } from "../loop/inputSchema.ts";
import { defineTool, type Tool } from "../loop/Tool.ts";
import type { Message } from "../models/types.ts";
import { type ChangedFile, followCommand } from "./followCommand.ts";
import { runCommand } from "./runCommand.ts";
import type { ToolOutput } from "./toolOutput.ts";

/** So that a command which waits for something that never comes cannot hold up an unattended run for ever. */
const USUAL_TIMEOUT_S = 600;

/** Models that see a Windows path would else write it as they have seen it, and bash drops its backslashes. */
const BASH = process.platform === "win32" ? 'the bash of Git for Windows, which wants "/" in paths' : "bash";

const MOST_NAMED = 20;

const parameters = lenient(
  makeSchema(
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
  ),
  { spare: ["description"] },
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
      const { result, details, changed } = await followCommand(
        command,
        { cwd, history: history(), keepCopy: output.copyFile, signal },
        () => runCommand(command, { shell, cwd, timeoutMs: timeout * 1_000, signal }),
      );
      const { exitCode, endedBecause } = result;
      let problem = "";
      if (endedBecause) problem = `[The command was ended: ${endedBecause}]`;
      else if (exitCode !== 0)
        problem = `[The command failed with ${exitCode ? `code ${exitCode}` : "a signal"}]`;
      const text = [result.output.trimEnd(), problem, ...changed.flatMap(notesOn)]
        .filter(Boolean)
        .join("\n\n");
      return {
        ...(await output.result(callId, text || "(no output)", "end")),
        details,
        isError: problem !== "",
      };
    },
  });
}

function notesOn({ file, copy, isDisturbed, lost, leftBehind, pictures }: ChangedFile): string[] {
  const name = basename(file);
  const { shown, had } = pictures;
  const before = copy ? `. What it held before is now in ${copy}` : "";
  const notes: string[] = [];
  if (lost)
    notes.push(
      `${name} has lost what somebody else had changed in it. Make these changes again${before}:${lost}`,
    );
  else if (isDisturbed && lost === undefined)
    notes.push(`Somebody else has changed ${name}, too: look whether both changes are there${before}`);
  else if (copy)
    notes.push(
      `What ${name} held before is now in ${copy}. If that is another document, not an earlier state of this one, put it back under the name it had, and give yours another`,
    );
  if (shown < had)
    notes.push(`${name} shows only ${shown} of its ${had} pictures now. Put back what should have stayed`);
  if (leftBehind.length > 0)
    notes.push(
      `Rows of ${name} have moved without what belongs to them. Put it right now:\n${leftBehind.slice(0, MOST_NAMED).join("\n")}`,
    );
  return notes.map((note) => `[${note}]`);
}
