export interface ByteRange {
  start: number;
  /** Included. */
  end: number;
}

/** The one range that a "Range" header asks for; nothing when the file cannot satisfy it. */
export function parseByteRange(header: string, size: number): ByteRange | undefined {
  const [, first = "", last = ""] = /^bytes=(\d*)-(\d*)$/.exec(header) ?? [];
  if (first === "" && last === "") return undefined;
  const range =
    first === ""
      ? { start: Math.max(size - Number(last), 0), end: size - 1 }
      : { start: Number(first), end: last === "" ? size - 1 : Math.min(Number(last), size - 1) };
  return range.start <= range.end ? range : undefined;
}
