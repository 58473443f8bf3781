export interface ByteRange {
  start: number;
  /** The last byte; it belongs to the range. */
  end: number;
}

/**
 * The range of bytes that a "Range" header asks for; undefined if it asks for several, or if the file does not have it.
 */
export function parseByteRange(header: string, size: number): ByteRange | undefined {
  const [, first = "", last = ""] = /^bytes=(\d*)-(\d*)$/.exec(header) ?? [];
  if (first === "" && last === "") return undefined;
  const range =
    first === ""
      ? { start: Math.max(size - Number(last), 0), end: size - 1 }
      : { start: Number(first), end: last === "" ? size - 1 : Math.min(Number(last), size - 1) };
  return range.start <= range.end ? range : undefined;
}
