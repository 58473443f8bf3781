/** Commands joined by "|", each as the list of its words. */
export type Pipeline = string[][];

const TOKENS = new RegExp(
  [
    // The end of a line that goes on: in POSIX shells, in PowerShell, in the Windows command prompt.
    /(?:[ \t\r]+|[\\`^]\r?\n)/,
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
