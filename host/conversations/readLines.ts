import { type FileHandle, open } from "node:fs/promises";
import { isMissing } from "../../runtime/files/atomicFile.ts";

const CHUNK_SIZE = 1024 * 1024;
const LINE_FEED = 10;
const CARRIAGE_RETURN = 13;

/**
 * The lines of a file as bytes, each with its ending, so that an unfinished last one can be told. Node's own
 * reader also ends a line at U+2028 and U+2029, which JSON texts hold as they are. A missing file has no lines.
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
    /** The beginning of a line that goes on in the next chunk. */
    let begun: Buffer[] = [];
    for (;;) {
      const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(CHUNK_SIZE), 0, CHUNK_SIZE);
      if (bytesRead === 0) break;
      const chunk = buffer.subarray(0, bytesRead);
      let start = 0;
      for (const end of lineEnds(chunk)) {
        const line = chunk.subarray(start, end);
        yield begun.length === 0 ? line : Buffer.concat([...begun, line]);
        begun = [];
        start = end;
      }
      if (start < chunk.length) begun.push(chunk.subarray(start));
    }
    if (begun.length > 0) yield Buffer.concat(begun);
  } finally {
    await file.close();
  }
}

/** The positions behind each line's ending. A carriage return and line feed give an empty line more. */
function* lineEnds(chunk: Buffer): Generator<number> {
  let feed = chunk.indexOf(LINE_FEED);
  let carriageReturn = chunk.indexOf(CARRIAGE_RETURN);
  while (feed !== -1 || carriageReturn !== -1) {
    if (carriageReturn === -1 || (feed !== -1 && feed < carriageReturn)) {
      yield feed + 1;
      feed = chunk.indexOf(LINE_FEED, feed + 1);
    } else {
      yield carriageReturn + 1;
      carriageReturn = chunk.indexOf(CARRIAGE_RETURN, carriageReturn + 1);
    }
  }
}
