export interface SplitRules {
  limit: number;
  /** How much of the limit a text takes. Lines add up. */
  sizeOf: (text: string) => number;
  mode: "newline" | "length";
  /** Stands behind every piece that ends inside a line; `room` is what it may take. */
  mark: { text: string; room: number };
  /** The end of a line that was cut stands in one piece with the lines after it. */
  joinsRest?: boolean;
}

const characters = new Intl.Segmenter();

/** Cuts a text into pieces within the limit: between its lines where it can, and never inside a character. */
export function splitText(text: string, rules: SplitRules): string[] {
  const { limit, sizeOf, mode, joinsRest } = rules;
  if (sizeOf(text) <= limit) return [text];
  if (mode === "length") return cutAnywhere(text, rules);
  const pieces: string[] = [];
  let gathered = "";
  let size = 0;
  const flush = () => {
    if (gathered) pieces.push(gathered);
    gathered = "";
  };
  const lineBreakSize = sizeOf("\n");
  for (const line of text.split("\n")) {
    const lineSize = sizeOf(line);
    if (lineSize > limit) {
      flush();
      pieces.push(...cutAnywhere(line, rules));
      if (joinsRest) gathered = pieces.pop() ?? "";
      size = sizeOf(gathered);
    } else if (gathered && size + lineBreakSize + lineSize <= limit) {
      gathered += `\n${line}`;
      size += lineBreakSize + lineSize;
    } else {
      flush();
      gathered = line;
      size = lineSize;
    }
  }
  flush();
  return pieces;
}

function cutAnywhere(text: string, { limit, sizeOf, mark }: SplitRules): string[] {
  const room = limit - mark.room;
  const pieces: string[] = [];
  let rest = text;
  while (sizeOf(rest) > room) {
    const end = endOfPiece(rest, room, sizeOf);
    pieces.push(rest.slice(0, end) + mark.text);
    rest = rest.slice(end);
  }
  return [...pieces, rest];
}

/** Where the longest beginning ends that takes no more than `room`. */
function endOfPiece(text: string, room: number, sizeOf: SplitRules["sizeOf"]): number {
  let fits = 0;
  let tooLong = Math.min(text.length, 2 * room) + 1;
  while (tooLong - fits > 1) {
    const middle = (fits + tooLong) >> 1;
    if (sizeOf(text.slice(0, middle)) <= room) fits = middle;
    else tooLong = middle;
  }
  const start = characters.segment(text.slice(0, fits + 2)).containing(fits)?.index;
  // A single character that takes the whole room has to be cut after all.
  return start || fits || 1;
}
