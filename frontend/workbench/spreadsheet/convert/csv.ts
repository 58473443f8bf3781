const DELIMITERS = ["\t", "|", ";", ","];
/** How many characters are searched for the delimiter. */
const LOOKED_AT = 65_536;

/**
 * Replaces the line ends of old Macintosh programs, a single "\r". A text without any stays as it is, since rewriting a
 * long one takes time.
 */
export function withKnownLineEnds(text: string): string {
  for (let at = text.indexOf("\r"); at >= 0; at = text.indexOf("\r", at + 2))
    if (text[at + 1] !== "\n") return text.replace(/\r\n?/g, "\n");
  return text;
}

/** The delimiter of the first line that has one outside of quotes. The lines above it may be a title. */
export function findDelimiter(text: string): string | undefined {
  const unquoted = text.slice(0, LOOKED_AT).replace(/(^|[\t|;,\n])"(?:[^"]|"")*"/g, "$1");
  for (const line of unquoted.split("\n")) {
    const delimiter = DELIMITERS.find((sign) => line.includes(sign));
    if (delimiter) return delimiter;
  }
  return undefined;
}

export interface SplitText {
  rows: { text: string }[][];
  /** The numbers of the rows in which a text has several lines. */
  tallRows: number[];
}

/**
 * The cells of every line that isn't empty. A quote encloses a field only at its start, and only when another one
 * closes it: in `5" pipe` it is a sign like any other. Lines end with "\n" or "\r\n". The text is read in a single pass
 * that makes no objects but the cells, because making objects takes most of the time.
 */
export function splitCsv(text: string, delimiter: string | undefined): SplitText {
  const rows: SplitText["rows"] = [];
  const tallRows: number[] = [];
  const find = (sign: string | undefined, from: number) => {
    const place = sign === undefined ? -1 : text.indexOf(sign, from);
    return place < 0 ? text.length : place;
  };
  let at = 0;
  let lineEnd = -1;
  let nextDelimiter = -1;
  while (at < text.length) {
    if (text[at] === "\n" || text.startsWith("\r\n", at)) {
      at++;
      continue;
    }
    const cells: { text: string }[] = [];
    let isLast = false;
    while (!isLast) {
      let quoted = "";
      const closing = text[at] === '"' ? closingQuote(text, at) : -1;
      if (closing >= 0) {
        quoted = text
          .slice(at + 1, closing)
          .replaceAll('""', '"')
          .replaceAll("\r\n", "\n");
        if (quoted.includes("\n")) tallRows.push(rows.length);
        at = closing + 1;
      }
      if (lineEnd < at) lineEnd = find("\n", at);
      if (nextDelimiter < at) nextDelimiter = find(delimiter, at);
      const end = Math.min(lineEnd, nextDelimiter);
      isLast = end === lineEnd;
      const rest = text.slice(at, isLast && text[end - 1] === "\r" ? Math.max(at, end - 1) : end);
      cells.push({ text: quoted ? quoted + rest : rest });
      at = end + 1;
    }
    rows.push(cells);
  }
  return { rows, tallRows };
}

/** The place of the quote that ends a field. A doubled quote does not end it, but stands for a quote in the text. */
function closingQuote(text: string, opening: number): number {
  let at = text.indexOf('"', opening + 1);
  while (at >= 0 && text[at + 1] === '"') at = text.indexOf('"', at + 2);
  return at;
}
