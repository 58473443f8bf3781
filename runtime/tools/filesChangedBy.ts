import { nameSet, programAmong, startedPipelines } from "../../shared/commandLine.ts";
import { baseName } from "../../shared/fileNames.ts";
import { splitCommandLine } from "../../shared/splitCommandLine.ts";

/** These change the files that they are given when they have such a switch. */
const EDITORS = nameSet("sed perl");
const WRITERS = nameSet("tee truncate set-content add-content out-file mv move move-item");
/** Only the last of their files changes. */
const COPIERS = nameSet("cp copy copy-item xcopy");
const FOLDER_CHANGERS = nameSet("cd pushd set-location");

/** What a command line names to be written over, added to or moved, as far as its words tell. */
export function filesChangedBy(commandLine: string): string[] {
  return filesIn(commandLine, (words) => [...redirections(words, />{1,2}/), ...changedByProgram(words)]);
}

function filesIn(commandLine: string, changedBy: (words: string[]) => string[]): string[] {
  // The first has every output, the second what a shell of its own does.
  const lines = [
    splitCommandLine(commandLine),
    startedPipelines(commandLine).map(({ commands }) => commands),
  ];
  const files = lines.flatMap((pipelines) => {
    let folder = "";
    return pipelines.flat().flatMap((words) => {
      const [program = "", target = ""] = words;
      if (programAmong(FOLDER_CHANGERS, program)) folder = `${target}/`;
      return changedBy(words).map((file) => (/^([~/\\]|[a-z]:)/i.test(file) ? file : folder + file));
    });
  });
  return [...new Set(files)];
}

function redirections(words: string[], sign: RegExp): string[] {
  const redirection = new RegExp(`^[\\d&]?${sign.source}\\|?(?!&)(.*)$`);
  return words.flatMap((word, at) => {
    const [, file] = redirection.exec(word) ?? [];
    return file === undefined ? [] : file || (words[at + 1] ?? []);
  });
}

function changedByProgram(words: string[]): string[] {
  const start = words.findIndex((word) =>
    [EDITORS, WRITERS, COPIERS].some((names) => programAmong(names, word)),
  );
  if (start < 0) return [];
  const [program = "", ...args] = words.slice(start);
  if (programAmong(COPIERS, program)) return copiesBy(args);
  const files = args.filter((word) => !word.startsWith("-"));
  const isEdited = args.some((word) => /^(-[a-z]*i|--in-place)/.test(word));
  return programAmong(WRITERS, program) || isEdited ? files : [];
}

/** The last name may be that of a folder. */
function copiesBy(args: string[]): string[] {
  const files = args.filter((word) => !/^(-|\/[a-z]$|[\d&]?[<>])/i.test(word));
  const target = files.at(-1) ?? "";
  return [target, ...files.slice(0, -1).map((file) => `${target}/${baseName(file)}`)];
}
