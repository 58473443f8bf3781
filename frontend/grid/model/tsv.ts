export function formatTsvRows(rows: string[][]): string {
  const field = (text: string) => (/[\t\r\n"]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text);
  return rows.map((row) => row.map(field).join("\t")).join("\n");
}

/**
 * Only a quote at the start of a field opens a quoted part. One further on is a character like any other, as in
 * `1/2" pipe`, which would otherwise swallow every cell up to the next quote.
 */
export function parseTsvRows(text: string): string[][] {
  const fields = /(?:"([^"]*(?:""[^"]*)*)"?)?([^\t\r\n]*)(\t|\r\n?|\n|$)/y;
  const rows: string[][] = [];
  let row: string[] = [];
  while (fields.lastIndex < text.length || row.length > 0) {
    const [, quoted = "", plain = "", end] = fields.exec(text) ?? [];
    row.push(quoted.replaceAll('""', '"') + plain);
    if (end === "\t") continue;
    const isEmpty = row.length === 1 && row[0] === "";
    const isLeadingReturn = rows.length === 0 && end?.startsWith("\r");
    const isTrailingFeed = fields.lastIndex === text.length && end?.endsWith("\n");
    if (!(isEmpty && (isLeadingReturn || isTrailingFeed))) rows.push(row);
    row = [];
  }
  return rows;
}
