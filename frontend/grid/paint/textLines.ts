/** The width of a text in the font at hand, in device pixels. */
export type Measure = (text: string) => number;

const ELLIPSIS = "...";
const FIRST_PROBE = 48;

/** The length of a start of the text that is too wide; nothing when the whole text fits. Long texts are never measured whole. */
function tooWideAt(text: string, limit: number, measure: Measure): number | undefined {
  for (let length = FIRST_PROBE; ; length *= 2) {
    if (measure(text.slice(0, length)) > limit) return Math.min(length, text.length);
    if (length >= text.length) return undefined;
  }
}

/** The longest start of the line that fits together with the dots. */
function truncated(line: string, tooLong: number, limit: number, measure: Measure): string {
  const room = limit - measure(ELLIPSIS);
  let [fits, fails] = [0, tooLong];
  while (fails - fits > 1) {
    const middle = (fits + fails) >>> 1;
    if (measure(line.slice(0, middle)) <= room) fits = middle;
    else fails = middle;
  }
  // Never half of a character that takes two code units.
  return line.slice(0, fits).replace(/[\ud800-\udbff]$/, "") + ELLIPSIS;
}

/** Breaks between any two characters. The one that crosses the limit stays on its line, in the cell's padding. */
function wrapInto(lines: string[], line: string, limit: number, most: number, measure: Measure): void {
  let [running, width] = ["", 0];
  for (const character of line) {
    if (width >= limit && running !== "") {
      if (lines.push(running) >= most) return;
      [running, width] = ["", 0];
    }
    running += character;
    width += measure(character) + 1;
  }
  lines.push(running);
}

/** The lines in which a cell shows its text, at most `most` of them. */
export function layOutLines(
  text: string,
  limit: number,
  wrap: boolean,
  most: number,
  measure: Measure,
): string[] {
  const lines: string[] = [];
  for (const line of text.includes("\n") ? text.split(/\r?\n/) : [text]) {
    if (lines.length >= most) break;
    const tooLong = tooWideAt(line, limit, measure);
    if (tooLong === undefined) lines.push(line);
    else if (wrap) wrapInto(lines, line, limit, most, measure);
    else lines.push(truncated(line, tooLong, limit, measure));
  }
  return lines;
}
