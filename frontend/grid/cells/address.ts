/**
 * A row's number as the user sees it. In a sorted sheet, another stored row may be shown there. The compiler accepts
 * any number as a `ViewRow`.
 */
export type ViewRow = number & { readonly numbering?: "view" };
/**
 * The number of a row in the sheet's record. Only `RowView` and `storedRow` make this type, so the compiler reports a
 * `ViewRow` that is passed by mistake.
 */
export type StoredRow = number & { readonly numbering: "stored" };

/**
 * For a row number from a record, a formula or a link: these count the rows as they are stored, not as a sorted sheet
 * shows them.
 */
export const storedRow = (index: number) => index as StoredRow;

/** The key of a cell among a sheet's hyperlinks. */
export const cellKey = (ri: StoredRow, ci: number) => `${ri}_${ci}`;
