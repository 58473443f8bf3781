/** A row as the user sees it. While a sheet is sorted it may show another stored row. Any plain number is one. */
export type ViewRow = number & { readonly numbering?: "view" };
/** A row as the record keeps it. Only `RowView` and `storedRow` make one, so the two cannot be mixed up. */
export type StoredRow = number & { readonly numbering: "stored" };

/** For a number that comes from a record, a formula or a link, which all count stored rows. */
export const storedRow = (index: number) => index as StoredRow;

/** The key of a cell among a sheet's hyperlinks. */
export const cellKey = (ri: StoredRow, ci: number) => `${ri}_${ci}`;
