/** Commands joined by "|", each as the list of its words. */
export type Pipeline = string[][];

const TOKENS = new RegExp(
  [
    // The end of a line that goes on: in POSIX shells, in PowerShell, in the Windows command prompt.
    /(?:[ \t\r]+|[\\`^]\r?\n)/,
    // A POSIX shell turns this variable into a space.
    /(?:\$IFS\b|\$\{IFS\})/,
    /(?<pipe>\|&?(?!\|))/,
    /(?<end>&&|\|\||[;\n()`]|\$\(|(?<![<>])&(?!>))/,
    /"(?<double>(?:\\[\s\S]|[^"\\])*)"?/,
    /'(?<single>[^']*)'?/,
    // Any other backslash may separate the folders of a Windows path.
    /\\(?<escaped>["' $&;|()])/,
    /(?<plain>[^\s\\"'`|&;()$<>^]+|[\s\S])/,
  ]
    .map(({ source }) => source)
    .join("|"),
  "g",
);

/** Takes a command line apart as a shell does; quotes are gone from the words. */
export function splitCommandLine(commandLine: string): Pipeline[] {
  const pipelines: Pipeline[] = [[[]]];
  let isInWord = false;
  for (const { groups = {} } of commandLine.matchAll(TOKENS)) {
    const { pipe, end, double, single, escaped, plain } = groups;
    const pipeline = pipelines.at(-1) as Pipeline;
    const words = pipeline.at(-1) as string[];
    const text = double?.replace(/\\(["$`])/g, "$1") ?? single ?? escaped ?? plain;
    if (text !== undefined) {
      if (isInWord) words[words.length - 1] += text;
      else words.push(text);
    } else if (pipe) pipeline.push([]);
    else if (end) pipelines.push([[]]);
    isInWord = text !== undefined;
  }
  return pipelines
    .map((pipeline) => pipeline.filter((words) => words.length > 0))
    .filter((pipeline) => pipeline.length > 0);
}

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

export interface StartedPipeline {
  commands: Pipeline;
  isPowerShell: boolean;
}

/** These run a text as a command line. */
const SHELLS = nameSet("sh bash zsh dash ksh fish cmd powershell pwsh wsl ssh su eval iex invoke-expression");
/** The words behind these are no command, as they are behind "sudo" or "xargs". */
const TEXT_COMMANDS = nameSet("echo printf grep egrep fgrep rg findstr man which where");

/** What a command line starts, also in substitutions and in texts for a shell. */
export function startedPipelines(commandLine: string, isForPowerShell = false): StartedPipeline[] {
  return splitCommandLine(commandLine).flatMap((pipeline) => {
    const words = pipeline.flat();
    const programs = words.map(programName);
    const isPowerShell = isForPowerShell || programs.includes("powershell") || programs.includes("pwsh");
    const runsTexts = programs.some((program) => SHELLS.has(program));
    const commands = pipeline.filter(([first = ""]) => runsTexts || !TEXT_COMMANDS.has(programName(first)));
    const scripts = words.flatMap((word) => scriptsIn(word, runsTexts));
    return [{ commands, isPowerShell }, ...scripts.flatMap((text) => startedPipelines(text, isPowerShell))];
  });
}

function scriptsIn(word: string, isForShell: boolean): string[] {
  if (isForShell && /[ \t\n]/.test(word)) return [word];
  return word.split(/\$\(|`/).slice(1);
}

/** Program names for a look-up, from a list with spaces. */
export function nameSet(names: string): ReadonlySet<string> {
  return new Set(names.split(" "));
}
