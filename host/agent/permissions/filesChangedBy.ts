import { nameSet, programAmong } from "../../../shared/commandLine.ts";
import { splitCommandLine } from "../../../shared/splitCommandLine.ts";

/** These change the files that they are given when they have such a switch. */
const EDITORS = nameSet("sed perl");
const WRITERS = nameSet("tee truncate set-content add-content out-file mv move move-item");
/** Only the last of their files changes. */
const COPIERS = nameSet("cp copy copy-item");
const FOLDER_CHANGERS = nameSet("cd pushd set-location");

/** What a command line names to be written over, added to or moved, as far as its words tell. */
export function filesChangedBy(commandLine: string): string[] {
  let folder = "";
  return splitCommandLine(commandLine)
    .flat()
    .flatMap((words) => {
      const [program = "", target = ""] = words;
      if (programAmong(FOLDER_CHANGERS, program)) folder = `${target}/`;
      const changed = [...redirections(words), ...changedByProgram(words)];
      return changed.map((file) => (/^([~/\\]|[a-z]:)/i.test(file) ? file : folder + file));
    });
}

function redirections(words: string[]): string[] {
  return words.flatMap((word, at) => {
    const [, file] = /^[\d&]?>{1,2}\|?(?!&)(.*)$/.exec(word) ?? [];
    return file === undefined ? [] : file || (words[at + 1] ?? []);
  });
}

function changedByProgram(words: string[]): string[] {
  const start = words.findIndex((word) =>
    [EDITORS, WRITERS, COPIERS].some((names) => programAmong(names, word)),
  );
  if (start < 0) return [];
  const [program = "", ...args] = words.slice(start);
  const files = args.filter((word) => !word.startsWith("-"));
  if (programAmong(COPIERS, program)) return files.slice(-1);
  const isEdited = args.some((word) => /^(-[a-z]*i|--in-place)/.test(word));
  return programAmong(WRITERS, program) || isEdited ? files : [];
}
