import { MAX_NESTING, type Pipeline, plainWords, splitCommandLine } from "./splitCommandLine.ts";

/** The program that a word names, without its folder, ending and letter case. */
export function programName(word: string): string {
  return (
    word
      // PowerShell needs no space between a brace and the command behind it.
      .replace(/^.*[\\/{]/s, "")
      .replace(/\.(exe|cmd|bat)$/i, "")
      .toLowerCase()
  );
}

/** Removes backslashes and carets. In some shells they only protect the next character, so that "r\m" runs "rm". */
export function withoutEscapes(word: string): string {
  return word.replace(/[\\^]/g, "");
}

/** Which of these programs the word names, whether a backslash in it is an escape or ends a folder. */
export function programAmong(names: ReadonlySet<string>, word: string): string | undefined {
  return [word, withoutEscapes(word)].map(programName).find((name) => names.has(name));
}

export interface StartedPipeline {
  commands: Pipeline;
  isPowerShell: boolean;
}

/** Programs that run a text as a command line. */
const SHELLS = nameSet("sh bash zsh dash ksh fish cmd powershell pwsh wsl ssh su eval iex invoke-expression");
/** Programs whose arguments are plain texts, and not another command as behind "sudo" or "xargs". */
const TEXT_COMMANDS = nameSet("echo printf grep egrep fgrep rg findstr man which where");

/** All commands that a command line starts, also those in substitutions and in texts that a shell is given to run. */
export function startedPipelines(commandLine: string, isForPowerShell = false, depth = 0): StartedPipeline[] {
  const pipelines = depth > MAX_NESTING ? plainWords(commandLine) : splitCommandLine(commandLine);
  return pipelines.flatMap((pipeline) => {
    const words = pipeline.flat();
    const shells = words.flatMap((word) => programAmong(SHELLS, word) ?? []);
    const isPowerShell = isForPowerShell || shells.includes("powershell") || shells.includes("pwsh");
    const runsTexts = shells.length > 0;
    const commands = pipeline.filter(([first = ""]) => runsTexts || !TEXT_COMMANDS.has(programName(first)));
    const scripts = words
      .flatMap((word) => scriptsIn(word, runsTexts))
      // In the Windows command prompt a "'" begins no quotation and a "#" no comment.
      .map((text) => (shells[0] === "cmd" && !isPowerShell ? text.replace(/['#]/g, "") : text));
    return [
      { commands, isPowerShell },
      ...scripts.flatMap((text) => startedPipelines(text, isPowerShell, depth + 1)),
    ];
  });
}

function scriptsIn(word: string, isForShell: boolean): string[] {
  if (isForShell && /[ \t\n]/.test(word)) return [word.replace(/^<<</, "")];
  return word.split(/\$\((?!…)|`/).slice(1);
}

/** Turns a list of program names with spaces between them into a set. */
export function nameSet(names: string): ReadonlySet<string> {
  return new Set(names.split(" "));
}
