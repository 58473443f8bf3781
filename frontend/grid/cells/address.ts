/** A row as the user sees it. While a sheet is sorted it may show another stored row. Any plain number is one. */
export type ViewRow = number & { readonly numbering?: "view" };
/** A row as the record keeps it. Only `RowView` and `storedRow` make one, so the two cannot be mixed up. */
export type StoredRow = number & { readonly numbering: "stored" };

/** For a number that comes from a record, a formula or a link, which all count stored rows. */
export const storedRow = (index: number) => index as StoredRow;

export function columnLetters(ci: number): string {
  let letters = "";
  for (let rest = ci + 1; rest > 0; rest = Math.floor((rest - 1) / 26)) {
    letters = String.fromCharCode(65 + ((rest - 1) % 26)) + letters;
  }
  return letters;
}

export function formatAddress(ci: number, ri: number): string {
  return `${columnLetters(ci)}${ri + 1}`;
}

/** Reads "B12", also in small letters or with dollar signs. */
export function parseAddress(address: string): [ci: number, ri: number] | undefined {
  const [, letters, digits] = /^\$?([A-Z]+)\$?(\d+)$/.exec(address.toUpperCase()) ?? [];
  if (!letters || Number(digits) < 1) return undefined;
  let column = 0;
  for (const letter of letters) column = column * 26 + letter.charCodeAt(0) - 64;
  return [column - 1, Number(digits) - 1];
}

/** The key of a cell among a sheet's hyperlinks. */
export const cellKey = (ri: StoredRow, ci: number) => `${ri}_${ci}`;
