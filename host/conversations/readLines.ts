import { type FileHandle, open } from "node:fs/promises";
import { isMissing } from "../../runtime/files/atomicFile.ts";

const LARGEST_READ = 16 * 1024 * 1024;
const LINE_FEED = 10;
const CARRIAGE_RETURN = 13;

/**
 * The lines of a file as bytes, each with its line ending, so that the caller can tell an unfinished last line. A
 * line's buffer is only valid until the next line is asked for. Node's own line reader would also split at U+2028 and
 * U+2029, which may stand in JSON strings. A missing file has no lines.
 */
export async function* readLines(path: string): AsyncGenerator<Buffer> {
  let file: FileHandle;
  try {
    file = await open(path);
  } catch (error) {
    if (isMissing(error)) return;
    throw error;
  }
  try {
    const { size } = await file.stat();
    // One buffer is used for all reads: with a new one each time, reading a long history would take twice as long.
    let buffer = Buffer.allocUnsafe(Math.min(size, LARGEST_READ) + 1);
    /** Length of the unfinished line at the beginning of the buffer. The next read adds to it. */
    let begun = 0;
    for (;;) {
      const { bytesRead } = await file.read(buffer, begun);
      if (bytesRead === 0) break;
      const filled = buffer.subarray(0, begun + bytesRead);
      let start = 0;
      for (const end of lineEnds(filled, begun)) {
        yield filled.subarray(start, end);
        start = end;
      }
      begun = filled.copy(buffer, 0, start);
      if (begun === buffer.length) buffer = Buffer.concat([buffer], 2 * buffer.length);
    }
    if (begun > 0) yield buffer.subarray(0, begun);
  } finally {
    await file.close();
  }
}

/**
 * The position after each line feed or carriage return. A carriage return with a line feed counts as two endings, which
 * gives an extra empty line. The callers skip empty lines.
 */
function* lineEnds(bytes: Buffer, from: number): Generator<number> {
  let feed = bytes.indexOf(LINE_FEED, from);
  let carriageReturn = bytes.indexOf(CARRIAGE_RETURN, from);
  while (feed !== -1 || carriageReturn !== -1) {
    if (carriageReturn === -1 || (feed !== -1 && feed < carriageReturn)) {
      yield feed + 1;
      feed = bytes.indexOf(LINE_FEED, feed + 1);
    } else {
      yield carriageReturn + 1;
      carriageReturn = bytes.indexOf(CARRIAGE_RETURN, carriageReturn + 1);
    }
  }
}
