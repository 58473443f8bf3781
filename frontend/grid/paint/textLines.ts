/** The width of a text in the font at hand, in device pixels. */
export type Measure = (text: string) => number;

const ELLIPSIS = "...";
const FIRST_PROBE = 48;

/**
 * Finds a beginning of the text that is too wide already, and returns its length; undefined if the whole text fits. A
 * very long text is never measured as a whole, which would take too long.
 */
function tooWideAt(text: string, limit: number, measure: Measure): number | undefined {
  for (let length = FIRST_PROBE; ; length *= 2) {
    if (measure(text.slice(0, length)) > limit) return Math.min(length, text.length);
    if (length >= text.length) return undefined;
  }
}

/** The longest beginning of the line that fits together with an ellipsis. */
function truncated(line: string, tooLong: number, limit: number, measure: Measure): string {
  const room = limit - measure(ELLIPSIS);
  let [fits, fails] = [0, tooLong];
  while (fails - fits > 1) {
    const middle = (fits + fails) >>> 1;
    if (measure(line.slice(0, middle)) <= room) fits = middle;
    else fails = middle;
  }
  // Some characters, such as emoji, take two code units. Don't keep only the first of the two.
  return line.slice(0, fits).replace(/[\ud800-\udbff]$/, "") + ELLIPSIS;
}

/**
 * Breaks a line between any two characters, not only between words. The character that crosses the limit stays on its
 * line and reaches into the cell's padding.
 */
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
