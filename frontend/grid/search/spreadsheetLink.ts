export type SpreadsheetLink =
  { kind: "external"; address: string } | { kind: "internal"; sheetName: string; cell: string };

export function parseSpreadsheetLink(link: string): SpreadsheetLink {
  const address = link.trim();
  const [, quoted, plain, cell] = /^#?(?:'([^']+)'|([^!]+))!([A-Z]+\d+)$/i.exec(address) ?? [];
  const sheetName = quoted ?? plain;
  if (/^(https?:\/\/|mailto:)/i.test(address) || !sheetName || !cell) return { kind: "external", address };
  return { kind: "internal", sheetName, cell: cell.toUpperCase() };
}
