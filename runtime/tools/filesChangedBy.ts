import { nameSet, programAmong, startedPipelines } from "../../shared/commandLine.ts";
import { baseName } from "../../shared/fileNames.ts";
import { splitCommandLine } from "../../shared/splitCommandLine.ts";

/** These change the files that they are given when they have such a switch. */
const EDITORS = nameSet("sed perl");
const WRITERS = nameSet("tee truncate set-content add-content out-file mv move move-item");
/** Only the last of their files changes. */
const COPIERS = nameSet("cp copy copy-item xcopy");
const MOVERS = nameSet("mv move move-item");
const FOLDER_CHANGERS = nameSet("cd pushd set-location");
/** Behind these a command begins. */
const LEADS = nameSet("do then else { command sudo cmd /c //c");

/** With these a copier replaces nothing, or names the folder first. */
const KEEPING = /^(-[a-z]?[nit]|--(no-clobber|interactive|target-directory).*)$/;

export const HERE_DOCUMENT = /(<<-?\s*(["']?)(\w+)\2.*)\n[\s\S]*?\n\t*\3(?=\n|$)/g;

/** What a command line names to be written over, added to or moved, as far as its words tell. */
export function filesChangedBy(commandLine: string): string[] {
  return filesIn(commandLine, (words) => [...redirections(words, />{1,2}/), ...changedByProgram(words)]);
}

/** Of these, whatever a copy or an output takes the place of, and with `moves` also what is moved there. */
export function filesReplacedBy(commandLine: string, { moves = false } = {}): string[] {
  const programs = moves ? [COPIERS, MOVERS] : [COPIERS];
  return filesIn(commandLine.replace(HERE_DOCUMENT, "$1"), (words) => {
    const args = argumentsOf(programs, words);
    const isCopy = args.length > 0 && !args.some((word) => KEEPING.test(word));
    return [...redirections(words, />(?!>)/), ...(isCopy ? copiesBy(args) : [])];
  });
}

/** What a command line copies or moves, and where to. */
export function filesCopiedBy(commandLine: string): string[] {
  return filesIn(commandLine.replace(HERE_DOCUMENT, "$1"), (words) => argumentsOf([COPIERS, MOVERS], words));
}

function argumentsOf(programs: ReadonlySet<string>[], words: string[]): string[] {
  const [program = "", ...args] = words.slice(words.findIndex((word) => !LEADS.has(word)));
  return programs.some((names) => programAmong(names, program)) ? args : [];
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
