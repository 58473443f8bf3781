import { StringDecoder } from "node:string_decoder";
import { openRegularFile } from "../../runtime/files/regularFiles.ts";
import type { TextFilePreview } from "../../shared/api/files.ts";
import { readRange } from "./readRange.ts";

const SAMPLE_BYTES = 8192;
const LARGEST_CONTROL_SHARE = 0.1;
/** Control characters that texts have too: bell, backspace, tab, line feed, form feed, carriage return, escape. */
const textControls = new Set([7, 8, 9, 10, 12, 13, 27]);

/** Reads the beginning of a text file, however large the file is. */
export class TextFilePreviewReader {
  readonly #maxBytes: number;

  constructor(maxBytes = 1024 * 1024) {
    this.#maxBytes = maxBytes;
  }

  async read(path: string, requestedBytes: number): Promise<TextFilePreview> {
    const budget = Math.min(Math.max(Math.floor(requestedBytes), 1), this.#maxBytes);
    await using file = await openRegularFile(path);
    const { size } = await file.stat();
    const bytes = await readRange(file, 0, Math.min(size, budget));
    const binary = this.isProbablyBinary(bytes);
    const truncated = size > bytes.length;
    const decoder = new StringDecoder("utf8");
    // `write` leaves out a last character that is incomplete. That is right if `budget` has cut it in half. In a
    // complete file it means another encoding, so `end` adds a replacement character.
    const content = binary ? "" : decoder.write(bytes) + (truncated ? "" : decoder.end());
    return { content, size, truncated, binary };
  }

  isProbablyBinary(bytes: Uint8Array): boolean {
    const sample = bytes.subarray(0, SAMPLE_BYTES);
    if (sample.includes(0)) return true;
    const controls = sample.reduce((sum, byte) => sum + (byte < 32 && !textControls.has(byte) ? 1 : 0), 0);
    return controls > sample.length * LARGEST_CONTROL_SHARE;
  }
}
