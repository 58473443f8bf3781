import { mkdir, mkdtemp, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type ToolResult, textResult } from "../loop/Tool.ts";

const MOST_LINES = 2_000;
const MOST_CHARACTERS = 30_000;

export interface Excerpt {
  text: string;
  /** Numbers of the lines shown, counted from 1. */
  first: number;
  last: number;
  total: number;
  isCut: boolean;
}

/** The beginning or the end of a text, as much as a model should get at once. A very long line is cut itself. */
export function excerpt(text: string, keep: "start" | "end"): Excerpt {
  const lines = text.replace(/\n$/, "").split("\n");
  const total = lines.length;
  const ordered = keep === "start" ? lines : lines.toReversed();
  let size = 0;
  let count = 0;
  while (count < Math.min(total, MOST_LINES)) {
    size += (ordered[count] as string).length + 1;
    if (size > MOST_CHARACTERS) break;
    count++;
  }
  if (count === total) return { text: lines.join("\n"), first: 1, last: total, total, isCut: false };
  if (count === 0) {
    const line = ordered[0] as string;
    const part = keep === "start" ? line.slice(0, MOST_CHARACTERS) : line.slice(-MOST_CHARACTERS);
    const number = keep === "start" ? 1 : total;
    return { text: part, first: number, last: number, total, isCut: true };
  }
  const [first, last] = keep === "start" ? [1, count] : [total - count + 1, total];
  return { text: lines.slice(first - 1, last).join("\n"), first, last, total, isCut: true };
}

/** Cuts long output for the model and keeps the whole in a file that it can read. */
export class ToolOutput {
  #folder: string | undefined;

  /** Without a folder of its own it takes a private temporary one. */
  constructor(folder: string | undefined) {
    this.#folder = folder;
  }

  async result(callId: string, text: string, keep: "start" | "end" = "start"): Promise<ToolResult> {
    const { text: shown, first, last, total, isCut } = excerpt(text, keep);
    if (!isCut) return textResult(shown);
    this.#folder ??= await mkdtemp(join(tmpdir(), "tool-output-"));
    await mkdir(this.#folder, { recursive: true });
    const file = join(this.#folder, `${callId.replaceAll(/[^\w.-]/g, "_")}.txt`);
    await writeFile(file, text);
    return textResult(`${shown}\n\n[Showing lines ${first}-${last} of ${total}. The whole output: ${file}]`);
  }
}
