import { nameSet, programName, type StartedPipeline, startedPipelines } from "./commandLine.ts";

/** What one command of a command line deletes. */
export interface Deletion {
  /** With everything below it. */
  isRecursive: boolean;
  isPowerShell: boolean;
  /** As the command names them; empty where it gets them from another command. */
  targets: string[];
}

const DELETERS = nameSet("rm rmdir rd del erase ri remove-item rimraf");
/** These take switches such as "/s", where others would see a path. */
const DELETERS_OF_WINDOWS = nameSet("rmdir rd del erase");

/** When in doubt a command deletes: a needless question costs less than lost files. */
export function findDeletions(commandLine: string): Deletion[] {
  return startedPipelines(commandLine).flatMap(deletionsIn);
}

function deletionsIn({ commands, isPowerShell }: StartedPipeline): Deletion[] {
  // What a command deletes whose input is a list of everything below a folder, is all of that.
  const lister = commands.findIndex((words) => words.some((word) => isFind(word) || isRecursiveFlag(word)));
  const speaksPowerShell = isPowerShell || commands.flat().some((word) => /^-rec/i.test(word));
  return commands.flatMap((words, index) => {
    const deletion = deletionBy(words);
    if (!deletion) return [];
    const isRecursive = deletion.isRecursive || (lister >= 0 && lister < index);
    return { ...deletion, isRecursive, isPowerShell: deletion.isPowerShell || speaksPowerShell };
  });
}

function deletionBy(words: string[]): Deletion | undefined {
  const find = words.findIndex(isFind);
  const deleter = words.findIndex((word) => DELETERS.has(programName(word)));
  if (find >= 0 && (deleter > find || words.includes("-delete", find))) {
    const behind = words.slice(find + 1);
    const end = behind.findIndex((word) => /^[-!]/.test(word));
    return { isRecursive: true, isPowerShell: false, targets: behind.slice(0, end) };
  }
  if (deleter < 0) return undefined;
  const program = programName(words[deleter] ?? "");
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
      const isRedirection = /^\d?[<>]/.test(word);
      return !isValue && !isOption && !isRedirection;
    }),
  };
}

function isFind(word: string): boolean {
  return programName(word) === "find";
}

function isRecursiveFlag(word: string): boolean {
  const flag = word.replace(/[:}].*$/s, "").toLowerCase();
  return (
    // "-rf" and "-R"; PowerShell's "-Force" has an "r" too.
    /^-[dfilnpvwx]*r[dfilnprvwx]*$/.test(flag) ||
    (flag.length > 1 && "-recurse".startsWith(flag)) ||
    (flag.length > 2 && "--recursive".startsWith(flag))
  );
}

/** "/s", also in "/s/q". The slashes are doubled for shells that would take it for a path. */
function isRecursiveSwitch(word: string): boolean {
  return /^(\/+[a-z])*\/+s(\/+[a-z])*$/i.test(word);
}
