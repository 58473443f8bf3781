import { mkdir, mkdtemp, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { keepCopy } from "../files/keepCopy.ts";
import { type ToolResult, textResult } from "../loop/Tool.ts";

export const MOST_LINES = 2_000;
const MOST_CHARACTERS = 30_000;

export interface Excerpt {
  text: string;
  /** Numbers of the lines shown, counted from 1. */
  first: number;
  last: number;
  total: number;
  isCut: boolean;
}

/** The beginning or the end of a text, as much as a model should get at once. A very long line is cut, too. */
export function excerpt(text: string, keep: "start" | "end"): Excerpt {
  const whole = text.endsWith("\n") ? text.slice(0, -1) : text;
  const total = lineCount(whole);
  if (whole.length <= MOST_CHARACTERS && total <= MOST_LINES) {
    return { text: whole, first: 1, last: total, total, isCut: false };
  }
  const isStart = keep === "start";
  const near = isStart ? whole.slice(0, MOST_CHARACTERS) : whole.slice(-MOST_CHARACTERS);
  const lines = near.split("\n");
  // The text was probably cut in the middle of a line, so that line is dropped.
  if (near.length < whole.length) lines.splice(isStart ? -1 : 0, 1);
  if (lines.length === 0) {
    const number = isStart ? 1 : total;
    return { text: near, first: number, last: number, total, isCut: true };
  }
  const shown = isStart ? lines.slice(0, MOST_LINES) : lines.slice(-MOST_LINES);
  const first = isStart ? 1 : total - shown.length + 1;
  return { text: shown.join("\n"), first, last: first + shown.length - 1, total, isCut: true };
}

/** Counts without a list of the lines, which would be huge for the output of a runaway command. */
export function lineCount(text: string): number {
  let count = 1;
  for (let end = text.indexOf("\n"); end >= 0; end = text.indexOf("\n", end + 1)) count++;
  return count;
}

/** The folder for long output, beside the session's file. A session in memory has none. */
export function toolOutputFolder(sessionFile: string | undefined): string | undefined {
  return sessionFile && join(dirname(sessionFile), "tool-output");
}

/** Keeps long output as a file, of which the model gets a part, and copies of files before they change. */
export class ToolOutput {
  #folder: string | undefined;
  readonly #formerFiles: string | undefined;

  /** Without `folder`, a private temporary folder is created when it is needed. */
  constructor(folder: string | undefined, formerFiles?: string) {
    this.#folder = folder;
    this.#formerFiles = formerFiles;
  }

  async result(callId: string, text: string, keep: "start" | "end" = "start"): Promise<ToolResult> {
    const { text: shown, first, last, total, isCut } = excerpt(text, keep);
    if (!isCut) return textResult(shown);
    const file = join(await this.#makeFolder(), `${callId.replaceAll(/[^\w.-]/g, "_")}.txt`);
    await writeFile(file, text);
    return textResult(`${shown}\n\n[Showing lines ${first}-${last} of ${total}. The whole output: ${file}]`);
  }

  /** Copies a file before it is replaced or deleted. Gives the path of the copy. */
  copyFile = async (file: string): Promise<string> =>
    keepCopy(file, this.#formerFiles ?? join(await this.#makeFolder(), ".former-files"));

  async #makeFolder(): Promise<string> {
    this.#folder ??= await mkdtemp(join(tmpdir(), "tool-output-"));
    await mkdir(this.#folder, { recursive: true });
    return this.#folder;
  }
}
