const DELIMITERS = ["\t", "|", ";", ","];
/** Enough for the lines that tell the delimiter. */
const LOOKED_AT = 65_536;

export type CsvEncoding = "utf8" | "gbk" | "utf-16le" | "utf-16be";

export function detectCsvEncoding(bytes: Uint8Array): CsvEncoding {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return "utf-16le";
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return "utf-16be";
  try {
    new TextDecoder("utf-8", { fatal: true }).decode(bytes);
    return "utf8";
  } catch {
    return "gbk";
  }
}

/** Without a byte-order mark. */
export function decodeCsvBuffer(bytes: Uint8Array): string {
  return new TextDecoder(detectCsvEncoding(bytes)).decode(bytes);
}

/** The one that the first divided line uses outside quotes: above it there may be a title. */
export function findDelimiter(text: string): string | undefined {
  const unquoted = text.slice(0, LOOKED_AT).replace(/(^|[\t|;,\n])"(?:[^"]|"")*"/g, "$1");
  for (const line of unquoted.split("\n")) {
    const delimiter = DELIMITERS.find((sign) => line.includes(sign));
    if (delimiter) return delimiter;
  }
  return undefined;
}

/**
 * The fields of every line that isn't empty. A quote encloses a field only at its start, and only when another one
 * closes it: in `5" pipe` it is a sign like any other. Lines end with "\n".
 */
export function splitCsv(text: string, delimiter: string | undefined): string[][] {
  const rows: string[][] = [];
  let at = 0;
  while (at < text.length) {
    let end = text.indexOf("\n", at);
    if (end < 0) end = text.length;
    const line = text.slice(at, end);
    if (!line.includes('"')) {
      if (line !== "") rows.push(delimiter ? line.split(delimiter) : [line]);
      at = end + 1;
      continue;
    }
    const fields: string[] = [];
    let isOpen = true;
    while (isOpen) {
      const closing = text[at] === '"' ? closingQuote(text, at) : -1;
      let field = "";
      if (closing >= 0) {
        field = text.slice(at + 1, closing).replaceAll('""', '"');
        at = closing + 1;
      }
      end = text.indexOf("\n", at);
      if (end < 0) end = text.length;
      const next = delimiter ? text.indexOf(delimiter, at) : -1;
      isOpen = next >= 0 && next < end;
      const fieldEnd = isOpen ? next : end;
      fields.push(field + text.slice(at, fieldEnd));
      at = fieldEnd + 1;
    }
    rows.push(fields);
  }
  return rows;
}

/** A doubled quote is one in the text. */
function closingQuote(text: string, opening: number): number {
  let at = text.indexOf('"', opening + 1);
  while (at >= 0 && text[at + 1] === '"') at = text.indexOf('"', at + 2);
  return at;
}
