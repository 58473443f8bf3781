import { nameSet, programAmong, startedPipelines } from "../../../../shared/commandLine.ts";
import { baseName } from "../../../../shared/fileNames.ts";
import { fileKindOf } from "../../../../shared/fileTypes.ts";
import { CLIENTS } from "./uploadsBy.ts";

/** These start what stands behind them, or what they read. */
const STARTERS = nameSet(
  "sh bash zsh dash ksh source . eval iex invoke-expression powershell pwsh cmd python python3 py node perl ruby php " +
    "sudo env nohup start start-process do then else",
);
const EVALUATORS = nameSet("iex invoke-expression");
const OPTION = /^(-[\w-]*|\/[a-z]+|\w+=.*|<*)$/i;
/** What another command prints; PowerShell wants it in a block. */
const PRINTED = "$(…)";
const IS_PRINTED = /^[&\s{(]*\$\(…\)/;

/** Programs that commands get from servers and start, as far as their words tell. */
export class FetchedPrograms {
  readonly #files = new Set<string>();

  /** Also what an earlier command has fetched. */
  areStartedBy(commandLine: string): boolean {
    const pipelines = startedPipelines(commandLine).map(({ commands }) => commands);
    const fetching = pipelines.flat().filter(fetches);
    for (const name of fetching.flatMap(namesGiven)) this.#files.add(name);
    return pipelines.some((pipeline) =>
      pipeline.some((words, at) => {
        const program = programIn(words);
        if (program === undefined) return pipeline.slice(0, at).some(fetches);
        if (IS_PRINTED.test(program)) return fetching.length > 0;
        return this.#files.has(baseName(program)) && canBeProgram(program);
      }),
    );
  }
}

/** "start" also opens documents. */
function canBeProgram(file: string): boolean {
  return ["code", "package", undefined].includes(fileKindOf(file));
}

/** Among them is the one under which a client saves what it gets. */
function namesGiven(words: string[]): string[] {
  const client = words.findIndex((word) => programAmong(CLIENTS, word));
  return words.slice(client + 1).map((word) => baseName(word.replace(/[?#].*/s, "")));
}

/** In PowerShell the address may stand alone, between the brackets of a method. */
function fetches(words: string[]): boolean {
  return words.some((word, at) => programAmong(CLIENTS, word) || (at === 0 && /^https?:/i.test(word)));
}

/** Nothing when its text comes through the pipe. */
function programIn(words: string[]): string | undefined {
  const at = words.findIndex((word) => !OPTION.test(word));
  if (at < 0) return words.at(-1) === "<" ? PRINTED : undefined;
  if (words.slice(0, at).some((word) => word === "-" || word === "-s")) return undefined;
  const [program = "", ...args] = words.slice(at);
  const starter = programAmong(STARTERS, program);
  if (!starter) return program;
  return EVALUATORS.has(starter) && args.length === 0 ? PRINTED : programIn(args);
}
