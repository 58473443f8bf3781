import {
  nameSet,
  programAmong,
  type StartedPipeline,
  startedPipelines,
  withoutEscapes,
} from "./commandLine.ts";

/** What one command of a command line deletes. */
export interface Deletion {
  /** With everything below it. */
  isRecursive: boolean;
  isPowerShell: boolean;
  /** As the command names them; empty where it gets them from another command. */
  targets: string[];
}

const DELETERS = nameSet("rm rmdir rd del erase ri remove-item rimraf");
const FINDERS = nameSet("find");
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
    const deletion = deletionBy(words.flatMap(withSwitchesApart));
    if (!deletion) return [];
    const isRecursive = deletion.isRecursive || (lister >= 0 && lister < index);
    return { ...deletion, isRecursive, isPowerShell: deletion.isPowerShell || speaksPowerShell };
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

function isFind(word: string): boolean {
  return programAmong(FINDERS, word) !== undefined;
}

/** The command prompt needs no space before a switch: "rd/s/q". */
function withSwitchesApart(word: string): string[] {
  const [, program, switches] = /^(rmdir|rd|del|erase)((?:\/+[a-z])+)$/i.exec(word) ?? [];
  return program && switches ? [program, switches] : [word];
}

function isRecursiveFlag(word: string): boolean {
  const flag = withoutEscapes(word)
    .replace(/[:}].*$/s, "")
    .toLowerCase();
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
