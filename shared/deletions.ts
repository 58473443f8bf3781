import {
  nameSet,
  programAmong,
  type StartedPipeline,
  startedPipelines,
  withoutEscapes,
} from "./commandLine.ts";

/** What one command of a command line deletes. */
export interface Deletion {
  /** Folders are deleted with everything in them. */
  isRecursive: boolean;
  isPowerShell: boolean;
  /** The paths as the command names them. Empty when it gets them from another command. */
  targets: string[];
  /** Not all of the folder is deleted, but only what its original doesn't have, as with "rsync --delete". */
  isPartial?: true;
}

const DELETERS = nameSet("rm rmdir rd del erase ri remove-item rimraf unlink");
const FINDERS = nameSet("find");
/** Windows commands, for which "/s" is a switch. For all others it is a path. */
const DELETERS_OF_WINDOWS = nameSet("rmdir rd del erase");

const GIT = nameSet("git");
/** Programs that can make one folder equal to another, and so delete the files that only the first one has. */
const MIRRORS = nameSet("rsync robocopy");

/**
 * Finds what a command line deletes. When in doubt, a command counts as one that deletes: a needless question costs
 * less than lost files.
 */
export function findDeletions(commandLine: string): Deletion[] {
  return startedPipelines(commandLine).flatMap(deletionsIn);
}

function deletionsIn({ commands, isPowerShell }: StartedPipeline): Deletion[] {
  // When a command lists everything below a folder, a later command of the same pipeline may delete all of that.
  const lister = commands.findIndex((words) => words.some((word) => isFind(word) || isRecursiveFlag(word)));
  const speaksPowerShell = isPowerShell || commands.flat().some((word) => /^-rec/i.test(word));
  return commands.flatMap((words, index) => {
    const deletions = [deletionBy(words.flatMap(withSwitchesApart)), cleaningBy(words)];
    return deletions
      .filter((deletion) => deletion !== undefined)
      .map((deletion) => ({
        ...deletion,
        isRecursive: deletion.isRecursive || (lister >= 0 && lister < index),
        isPowerShell: deletion.isPowerShell || speaksPowerShell,
      }));
  });
}

function deletionBy(words: string[]): Deletion | undefined {
  const find = words.findIndex(isFind);
  const deleter = words.findIndex((word) => programAmong(DELETERS, word));
  if (find >= 0 && (deleter > find || words.map(withoutEscapes).includes("-delete", find))) {
    const behind = words.slice(find + 1);
    const end = behind.findIndex((word) => /^[-!]/.test(word));
    return { isRecursive: true, isPowerShell: false, targets: behind.slice(0, end) };
  }
  if (deleter < 0) return undefined;
  const program = programAmong(DELETERS, words[deleter] ?? "") ?? "";
  const takesSwitches = DELETERS_OF_WINDOWS.has(program);
  const args = words.slice(deleter + 1);
  return {
    isRecursive:
      program === "rimraf" ||
      args.some((word) => isRecursiveFlag(word) || (takesSwitches && isRecursiveSwitch(word))),
    isPowerShell: program === "ri" || program === "remove-item",
    targets: args.filter((word, index) => {
      const isValue = /^-(ea|erroraction|exclude|filter|include)$/i.test(args[index - 1] ?? "");
      const isOption = /^-./.test(word) || (takesSwitches && /^\/+[a-z](\/|:|$)/i.test(word));
      const isRedirection = /^[\d&]?[<>]/.test(word);
      return !isValue && !isOption && !isRedirection;
    }),
  };
}

/** What "rsync --delete", "robocopy /mir" or "git clean" deletes to make a folder equal to its original. */
function cleaningBy(words: string[]): Deletion | undefined {
  const mirror = words.findIndex((word) => programAmong(MIRRORS, word));
  const isMirrored =
    mirror >= 0 && words.some((word) => /^(--del|\/+(mir|purge)$)/i.test(withoutEscapes(word)));
  const start = isMirrored ? mirror : findGitClean(words);
  const args = words.slice(start + 1);
  // With "--dry-run" or "-n", `rsync` and `git clean` only show what they would delete. Such an option counts only as
  // the first argument: further behind, "-avn" could be the value of another option.
  if (start < 0 || /^(--dry-run$|-[a-df-z]*n)/i.test(args[0] ?? "")) return undefined;
  const isForWindows = isMirrored && programAmong(MIRRORS, words[mirror] ?? "") === "robocopy";
  const paths = args.filter((word) => !(isForWindows ? /^\/+[a-z]+(:|$)/i : /^-/).test(word));
  return {
    isRecursive: true,
    isPowerShell: false,
    targets: isMirrored ? paths.slice(isForWindows ? 1 : -1).slice(0, 1) : paths,
    isPartial: true,
  };
}

function findGitClean(words: string[]): number {
  let isAfterGit = false;
  return words.findIndex((word, at) => {
    // The word behind git's options "-C" and "-c" is their value, and no git command.
    const isOption = word.startsWith("-") || /^-c$/i.test(words[at - 1] ?? "");
    const isFound = isAfterGit && !isOption && withoutEscapes(word) === "clean";
    isAfterGit = programAmong(GIT, word) !== undefined || (isAfterGit && isOption);
    return isFound;
  });
}

function isFind(word: string): boolean {
  return programAmong(FINDERS, word) !== undefined;
}

/** In the Windows command prompt, a switch needs no space before it: "rd/s/q" is "rd /s /q". */
function withSwitchesApart(word: string): string[] {
  const [, program, switches] = /^(rmdir|rd|del|erase)((?:\/+[a-z])+)$/i.exec(word) ?? [];
  return program && switches ? [program, switches] : [word];
}

function isRecursiveFlag(word: string): boolean {
  const flag = withoutEscapes(word)
    .replace(/[:}].*$/s, "")
    .toLowerCase();
  return (
    // Matches "-rf" and "-R", but not PowerShell's "-Force", which has an "r" too.
    /^-[dfilnpvwx]*r[dfilnprvwx]*$/.test(flag) ||
    (flag.length > 1 && "-recurse".startsWith(flag)) ||
    (flag.length > 2 && "--recursive".startsWith(flag))
  );
}

/** Finds the switch "/s", also in "/s/q". Some shells would take "/s" for a path, so there it is written "//s". */
function isRecursiveSwitch(word: string): boolean {
  return /^(\/+[a-z])*\/+s(\/+[a-z])*$/i.test(word);
}
