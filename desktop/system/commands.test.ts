/*
 * Builds the commands for every platform from a hostile text and checks where that text ends up.
 * It may appear as an argument or an environment variable, but not in what PowerShell or
 * `osascript` runs as code. No command is started: the tests only inspect the returned objects.
 */
import { expect, test } from "vitest";
import type { Command } from "./command.ts";
import { errorBoxCommands } from "./errorBox.ts";
import { fileDialogCommands } from "./fileDialogCommands.ts";
import { openCommand, revealCommand } from "./openTarget.ts";
import { helperTrayCommand } from "./tray/HelperTray.ts";

const platforms = ["win32", "darwin", "linux"] as const;

/** Ends every kind of quotation, and would then run a program. */
const hostile = `/x'"; calc.exe \`calc\` $(calc) %COMSPEC% & calc/file`;

const builders: Record<string, (platform: NodeJS.Platform) => Command[]> = {
  "opens a path": (platform) => [openCommand(platform, hostile)],
  "shows a path in its folder": (platform) => [revealCommand(platform, hostile)],
  "shows a message": (platform) => errorBoxCommands(platform, hostile, hostile),
  "asks for a file": (platform) =>
    fileDialogCommands(platform, {
      save: false,
      title: hostile,
      folder: hostile,
      filters: [{ name: hostile, extensions: ["pdf"] }],
    }),
  "shows a tray icon": (platform) =>
    platform === "linux"
      ? []
      : [
          helperTrayCommand(platform, {
            id: "x",
            tooltip: hostile,
            png: hostile,
            ico: hostile,
            menu: [{ label: hostile, choose: () => {} }],
            onClick: () => {},
            onSessionEnd: () => {},
          }),
        ],
};

/** Arguments that the program runs as a script. */
function scriptsOf({ program, args }: Command): string[] {
  // PowerShell joins everything after `-Command` into the script, whereas `osascript` runs only
  // what follows `-e` and hands later arguments to the script as values.
  if (program.endsWith("\\powershell.exe")) return args.slice(args.indexOf("-Command") + 1);
  if (program === "osascript") return args.filter((_, index) => args[index - 1] === "-e");
  return [];
}

test.each(Object.entries(builders))("what %s never becomes part of a script", (_, build) => {
  for (const command of platforms.flatMap(build)) {
    expect(["sh", "cmd", "cmd.exe"]).not.toContain(command.program);
    for (const script of scriptsOf(command)) expect(script).not.toContain("calc");
    // Without this, a builder that dropped the text would pass. "calc" is searched for because
    // JSON escapes the quotes in the full text, and `dirname` cuts off its end.
    expect(JSON.stringify(command)).toContain("calc");
  }
});
