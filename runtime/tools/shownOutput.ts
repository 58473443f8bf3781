import { isUtf8 } from "node:buffer";
import { stripVTControlCharacters } from "node:util";
import { decodeText } from "./textFiles.ts";

const LINE_END = 10;

/** The output of a command as a terminal would leave it: without colours and overwritten progress bars. */
export function shownOutput(bytes: Buffer): string {
  // On Chinese Windows one command can run programs that write in different encodings.
  const text = isUtf8(bytes) ? bytes.toString() : linesOf(bytes).map(decodeText).join("");
  return stripVTControlCharacters(text).replace(/^[^\n]*\r(?=[^\r\n])/gm, "");
}

function linesOf(bytes: Buffer): Buffer[] {
  const lines: Buffer[] = [];
  for (let start = 0; start < bytes.length; ) {
    const lineEnd = bytes.indexOf(LINE_END, start);
    const end = lineEnd < 0 ? bytes.length : lineEnd + 1;
    lines.push(bytes.subarray(start, end));
    start = end;
  }
  return lines;
}
