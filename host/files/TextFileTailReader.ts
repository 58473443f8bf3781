import type { FileHandle } from "node:fs/promises";
import { openRegularFile } from "../../runtime/files/regularFiles.ts";
import type { TextFileTail } from "../../shared/api/files.ts";
import { readRange } from "./readRange.ts";

const LINE_FEED = 10;
const CARRIAGE_RETURN = 13;
/** Lines longer than this are left out: one file with an endless line must not fill the memory. */
const MAX_WINDOW_BYTES = 64 * 1024 * 1024;

/** Reads the last lines of a file, and from there page by page backwards. */
export class TextFileTailReader {
  readonly #chunkSize: number;

  constructor(chunkSize = 64 * 1024) {
    this.#chunkSize = chunkSize;
  }

  async read(path: string, maxLines: number, beforeOffset?: number): Promise<TextFileTail> {
    const budget = Math.max(Math.floor(maxLines), 1);
    await using file = await openRegularFile(path);
    const { size } = await file.stat();
    const end = Math.floor(Math.min(Math.max(beforeOffset ?? size, 0), size));
    const lines = linesOf(await this.#readWindow(file, end, budget)).slice(-budget);
    const first = lines[0]?.offset ?? null;
    return { lines, size, beforeOffset: first, hasMore: first !== null && first > 0 };
  }

  /**
   * Reads backwards from `end`, until the bytes hold the wanted number of lines (`budget`) and the line feed before the
   * first of them, without which that line may be incomplete.
   */
  async #readWindow(file: FileHandle, end: number, budget: number): Promise<Window> {
    const chunks: Buffer[] = [];
    let start = end;
    let lineFeeds = 0;
    while (start > 0 && lineFeeds <= budget && end - start < MAX_WINDOW_BYTES) {
      const length = Math.min(this.#chunkSize, start);
      start -= length;
      const chunk = await readRange(file, start, length);
      chunks.unshift(chunk);
      lineFeeds += count(chunk, LINE_FEED);
    }
    return { start, bytes: Buffer.concat(chunks) };
  }
}

interface Window {
  start: number;
  bytes: Buffer;
}

function count(bytes: Buffer, wanted: number): number {
  let found = 0;
  for (let at = bytes.indexOf(wanted); at !== -1; at = bytes.indexOf(wanted, at + 1)) found++;
  return found;
}

/** The lines in these bytes. Leaves out empty ones, and the first one if it may have begun before `start`. */
function linesOf({ start, bytes }: Window): TextFileTail["lines"] {
  const lines: TextFileTail["lines"] = [];
  let from = 0;
  if (start > 0) {
    const firstBreak = bytes.indexOf(LINE_FEED);
    from = firstBreak === -1 ? bytes.length : firstBreak + 1;
  }
  while (from < bytes.length) {
    const lineFeed = bytes.indexOf(LINE_FEED, from);
    const next = lineFeed === -1 ? bytes.length : lineFeed;
    const to = lineFeed > from && bytes[lineFeed - 1] === CARRIAGE_RETURN ? lineFeed - 1 : next;
    if (to > from) lines.push({ offset: start + from, text: bytes.toString("utf8", from, to) });
    from = next + 1;
  }
  return lines;
}
