/** Commands joined by "|", each as the list of its words. */
export type Pipeline = string[][];

/** Command lines with more levels of nesting than this are only written to hide something. */
export const MAX_NESTING = 12;

/** Stands in a word for a command substitution, whose output isn't known before it runs. */
const SUBSTITUTED = "$(…)";

const oneOf = (...patterns: RegExp[]) => new RegExp(patterns.map(({ source }) => source).join("|"), "y");

// An escaped line break, after which the command goes on: in POSIX shells, in PowerShell and in the Windows command
// prompt.
const CONTINUATION = /\\\r?\n|[`^]\r?\n/;

const TOKEN = oneOf(
  /(?<joint>\\\r?\n)/,
  // POSIX shells replace the variable `$IFS` by a space, so it separates words.
  /(?<blank>[ \t\r]+|[`^]\r?\n|\$IFS\b|\$\{IFS\})/,
  /(?<pipe>\|&?(?!\|))/,
  /(?<substitution>\$\()/,
  /`(?<backquoted>(?:\\[\s\S]|[^`\\])*)`/,
  /(?<end>&&|\|\||[;\n()]|&(?!>))/,
  /<<(?!<)(?<indented>-?)[ \t]*(?<delimiter>(?:'[^'\n]*'|"[^"\n]*"|[^\s'";&|()<>])+)/,
  /(?<redirection>&?[<>]+[&|]?)/,
  /\$?(?<double>")/,
  /\$'(?<escapes>(?:\\[\s\S]|[^'\\])*)'/,
  /'(?<single>[^']*)'/,
  /(?<unclosed>['`])/,
  // Any other backslash stays, since it may separate the folders of a Windows path.
  /\\(?<escaped>["'`$&;|()<># \t])/,
  /(?<plain>\$\{[^{}'"`$\n]*\}|\\\\|[^\s\\"'`|&;()$<>^]+|[\s\S])/,
);

const IN_DOUBLE_QUOTES = oneOf(
  /(?<close>")/,
  /(?<substitution>\$\()/,
  /\\\n/,
  /\\(?<escaped>["$`])/,
  /(?<plain>\\\\|[^"$\\]+|[\s\S])/,
);

/** Splits a command line into pipelines and words, as a shell does. The words have lost their quotes. */
export function splitCommandLine(commandLine: string, depth = 0): Pipeline[] {
  const scanner = new Scanner(commandLine);
  scanner.readCommands(depth);
  const pipelines = [...scanner.pipelines, ...(scanner.isInDoubt ? plainWords(commandLine) : [])]
    .map((pipeline) => pipeline.filter((words) => words.length > 0))
    .filter((pipeline) => pipeline.length > 0);
  return [...new Map(pipelines.map((pipeline) => [JSON.stringify(pipeline), pipeline])).values()];
}

/**
 * Splits a command line without regard to its quotes. A quote that never closes means something else to the shell than
 * to our parser, which could then miss a command.
 */
export function plainWords(commandLine: string): Pipeline[] {
  return commandLine
    .replace(new RegExp(CONTINUATION, "g"), " ")
    .replace(/["']/g, "")
    .split(/\|\||[;&\n()`]/)
    .map((pipeline) => pipeline.split("|").map((command) => command.match(/\S+/g) ?? []));
}

class Scanner {
  readonly pipelines: Pipeline[] = [];
  isInDoubt = false;
  readonly #text: string;
  #position = 0;
  /** Here-documents whose text begins on the next line. */
  readonly #documents: { delimiter: string; isIndented: boolean }[] = [];

  constructor(text: string) {
    this.#text = text;
  }

  /** Reads commands to the end of the text. A substitution ends at its closing bracket. */
  readCommands(depth: number, isSubstitution = false): void {
    if (depth > MAX_NESTING) {
      this.isInDoubt = true;
      this.#position = this.#text.length;
      return;
    }
    let words: string[] = [];
    let pipeline = [words];
    let isInWord = false;
    let brackets = 0;
    this.pipelines.push(pipeline);
    while (this.#position < this.#text.length) {
      if (!isInWord && this.#text[this.#position] === "#") {
        this.#readLine();
        continue;
      }
      const token = this.#take(TOKEN);
      const { joint, pipe, end, redirection, delimiter, indented } = token;
      if (joint) continue;
      const text = this.#textOf(token, depth);
      // A redirection begins a new word, unless it follows the number of a stream, as in "2>".
      if (redirection && !/^\d$/.test(words.at(-1) ?? "")) isInWord = false;
      if (text !== undefined) words.push(isInWord ? words.pop() + text : text);
      isInWord = text !== undefined;
      // The patterns of "case" end with a closing bracket that has no opening one. So the substitution's own end is not
      // sure.
      if (isSubstitution && text === "case") this.isInDoubt = true;
      if (delimiter) {
        this.#documents.push({ delimiter: delimiter.replace(/["'\\]/g, ""), isIndented: indented === "-" });
      }
      if (end === "(") brackets++;
      if (end === ")" && brackets-- === 0 && isSubstitution) return;
      if (end === "\n") this.#readDocuments(depth);
      if (pipe || end) words = [];
      if (pipe) pipeline.push(words);
      if (end) {
        pipeline = [words];
        this.pipelines.push(pipeline);
      }
    }
    if (isSubstitution) this.isInDoubt = true;
  }

  /** The text that a token adds to the current word; `undefined` if the token ends the word. */
  #textOf(token: Record<string, string | undefined>, depth: number): string | undefined {
    const { substitution, backquoted, double, escapes, unclosed } = token;
    if (double) return this.#readDoubleQuoted(depth);
    if (escapes !== undefined) return decodeEscapes(escapes);
    if (unclosed) this.isInDoubt = true;
    if (substitution) this.readCommands(depth + 1, true);
    else if (backquoted !== undefined) this.#addScript(backquoted.replace(/\\([\\`$])/g, "$1"), depth);
    else return token.single ?? token.escaped ?? token.redirection ?? token.plain;
    return SUBSTITUTED;
  }

  #readDoubleQuoted(depth: number): string {
    let text = "";
    while (this.#position < this.#text.length) {
      const token = this.#take(IN_DOUBLE_QUOTES);
      if (token.close) return text;
      text += this.#textOf(token, depth) ?? "";
    }
    this.isInDoubt = true;
    return text;
  }

  /**
   * Adds the commands in here-documents, since such a text may be a script that is run now or later. A shell runs
   * substitutions even in lines that look like comments.
   */
  #readDocuments(depth: number): void {
    for (const { delimiter, isIndented } of this.#documents.splice(0)) {
      const lines: string[] = [];
      while (this.#position < this.#text.length) {
        const line = this.#readLine();
        this.#position++;
        if ((isIndented ? line.replace(/^\t+/, "") : line).trimEnd() === delimiter) break;
        lines.push(line);
      }
      const document = lines.join("\n");
      this.#addScript(document, depth);
      if (/\$\(|`/.test(document)) this.#add(plainWords(document));
    }
  }

  #addScript(script: string, depth: number): void {
    this.#add(splitCommandLine(script, depth + 1));
  }

  #add(pipelines: Pipeline[]): void {
    for (const pipeline of pipelines) this.pipelines.push(pipeline);
  }

  /** Reads the rest of the line. The line break itself stays unread. */
  #readLine(): string {
    const start = this.#position;
    const end = this.#text.indexOf("\n", start);
    this.#position = end < 0 ? this.#text.length : end;
    return this.#text.slice(start, this.#position);
  }

  #take(pattern: RegExp): Record<string, string | undefined> {
    pattern.lastIndex = this.#position;
    const { groups = {} } = pattern.exec(this.#text) as RegExpExecArray;
    this.#position = pattern.lastIndex;
    return groups;
  }
}

/** Replaces the escapes in a text between `$'` and `'`, which is how some shells write special characters. */
function decodeEscapes(text: string): string {
  return text.replace(/\\(?:x([\da-f]{1,2})|([0-7]{1,3})|(.))/gis, (_, hex, octal, letter) => {
    if (letter) return { n: "\n", t: "\t" }[letter as string] ?? letter;
    return String.fromCharCode(hex ? Number.parseInt(hex, 16) : Number.parseInt(octal, 8));
  });
}
