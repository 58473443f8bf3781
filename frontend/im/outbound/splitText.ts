export interface SplitRules {
  limit: number;
  /** How much of `limit` a text takes. The sizes of its lines must add up to that of the whole text. */
  sizeOf: (text: string) => number;
  mode: "newline" | "length";
  /** Added to every piece that ends within a line. `room` is the part of `limit` that is reserved for it. */
  mark: { text: string; room: number };
  /** If a line has to be cut, its last part is put into one piece with the lines after it. */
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

/** Returns where the first piece of `text` ends: as late as `room` allows, and not inside a character. */
function endOfPiece(text: string, room: number, sizeOf: SplitRules["sizeOf"]): number {
  let fits = 0;
  let tooLong = Math.min(text.length, 2 * room) + 1;
  while (tooLong - fits > 1) {
    const middle = (fits + tooLong) >> 1;
    if (sizeOf(text.slice(0, middle)) <= room) fits = middle;
    else tooLong = middle;
  }
  const start = characters.segment(text.slice(0, fits + 2)).containing(fits)?.index;
  // A character may consist of several code units, as emojis do. If one does not even fit alone, it has to be cut.
  return start || fits || 1;
}
