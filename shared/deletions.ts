import { programName, splitCommandLine } from "./commandLine.ts";

/** What one command of a command line deletes. */
export interface Deletion {
  /** With everything below it. */
  isRecursive: boolean;
  isPowerShell: boolean;
  /** As the command names them; empty where it gets them from another command. */
  targets: string[];
}

const DELETERS = named("rm rmdir rd del erase ri remove-item rimraf");
/** These take switches such as "/s", where others would see a path. */
const DELETERS_OF_WINDOWS = named("rmdir rd del erase");
/** These run a text as a command line. */
const SHELLS = named("sh bash zsh dash ksh fish cmd powershell pwsh wsl ssh su eval iex invoke-expression");
/** The words behind these are no command, as they are behind "sudo" or "xargs". */
const TEXT_COMMANDS = named("echo printf grep egrep fgrep rg findstr man which where");

function named(names: string): ReadonlySet<string> {
  return new Set(names.split(" "));
}

export function isRecursiveDelete(commandLine: string): boolean {
  return findDeletions(commandLine).some(({ isRecursive }) => isRecursive);
}

/**
 * Also finds those in substitutions, behind programs that run others, and in texts for a shell. When in doubt a
 * command deletes: a needless question costs less than lost files.
 */
export function findDeletions(commandLine: string, isInPowerShell = false): Deletion[] {
  return splitCommandLine(commandLine).flatMap((pipeline) => {
    const allWords = pipeline.flat();
    const programs = allWords.map(programName);
    const isPowerShell = isInPowerShell || programs.includes("powershell") || programs.includes("pwsh");
    const runsTexts = programs.some((program) => SHELLS.has(program));
    const commands = pipeline.flatMap((words, index) => {
      if (TEXT_COMMANDS.has(programName(words[0] ?? "")) && !runsTexts) return [];
      return deletionBy(words, pipeline.slice(0, index).flat(), isPowerShell) ?? [];
    });
    const scripts = allWords.flatMap((word) => scriptsIn(word, runsTexts));
    return [...commands, ...scripts.flatMap((script) => findDeletions(script, isPowerShell))];
  });
}

/** `input` are the words of the commands whose output this one reads. */
function deletionBy(words: string[], input: string[], isInPowerShell: boolean): Deletion | undefined {
  const find = words.findIndex((word) => programName(word) === "find");
  const roots = find < 0 ? [] : words.slice(find + 1, firstIndex(words, /^[-(!]/, find + 1));
  if (find >= 0 && words.includes("-delete", find)) {
    return { isRecursive: true, isPowerShell: false, targets: roots };
  }
  const deleter = words.findIndex((word) => DELETERS.has(programName(word)));
  if (deleter < 0) return undefined;
  const program = programName(words[deleter] ?? "");
  const args = words.slice(deleter + 1);
  const getsWholeTree =
    (find >= 0 && find < deleter) ||
    input.some((word) => programName(word) === "find" || isRecursiveFlag(word, program));
  return {
    isRecursive: getsWholeTree || program === "rimraf" || args.some((word) => isRecursiveFlag(word, program)),
    isPowerShell:
      isInPowerShell ||
      program === "ri" ||
      program === "remove-item" ||
      [...input, ...args].some((word) => /^-rec/i.test(word)),
    targets: roots.length > 0 ? roots : targetsIn(args, program),
  };
}

function isRecursiveFlag(word: string, program: string): boolean {
  const flag = word.replace(/[:}].*$/s, "").toLowerCase();
  return (
    // "-rf" and "-R"; PowerShell's "-Force" has an "r" too.
    /^-[dfilnpvwx]*r[dfilnprvwx]*$/.test(flag) ||
    (flag.length > 1 && "-recurse".startsWith(flag)) ||
    (flag.length > 2 && "--recursive".startsWith(flag)) ||
    // The slashes are doubled for shells that would take "/s" for a path.
    (DELETERS_OF_WINDOWS.has(program) && /^(\/+[a-z])*\/+s(\/+[a-z])*$/.test(flag))
  );
}

function targetsIn(args: string[], program: string): string[] {
  return args.filter((word, index) => {
    const isValue = /^-(ea|erroraction|exclude|filter|include)$/i.test(args[index - 1] ?? "");
    const isSwitch =
      /^-./.test(word) || (DELETERS_OF_WINDOWS.has(program) && /^\/+[a-z](\/|:|$)/i.test(word));
    return !isValue && !isSwitch && !/^(\d?[<>].*|[{}+]+)$/s.test(word);
  });
}

function scriptsIn(word: string, isForShell: boolean): string[] {
  if (isForShell && /[ \t\n]/.test(word)) return [word];
  return word.split(/\$\(|`/).slice(1);
}

function firstIndex(words: string[], pattern: RegExp, from: number): number {
  const index = words.findIndex((word, position) => position >= from && pattern.test(word));
  return index < 0 ? words.length : index;
}
