/** A row's number as the user sees it. A sorted sheet may show another stored row there. Any number is accepted. */
export type ViewRow = number & { readonly numbering?: "view" };
/**
 * The number of a row in the sheet's record. Only `RowView` and `storedRow` make this type, so the compiler reports a
 * `ViewRow` that is passed by mistake.
 */
export type StoredRow = number & { readonly numbering: "stored" };

/** For a number that comes from a record, a formula or a link, which all count stored rows. */
export const storedRow = (index: number) => index as StoredRow;

/** The key of a cell among a sheet's hyperlinks. */
export const cellKey = (ri: StoredRow, ci: number) => `${ri}_${ci}`;
