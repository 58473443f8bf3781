export const MIN_COLUMNS = 26;
/** The height of the rows for which the file gives none. */
export const DEFAULT_ROW_HEIGHT_PX = 30;
/**
 * The room that the grid leaves beside a text. Spreadsheet programs leave next to nothing, so it is added to the widths
 * that a file gives.
 */
export const CELL_PADDING_PX = 22;

/** Converts a column width from characters, the unit of workbooks, into pixels. */
export const columnWidthPx = (characters: number) => Math.round(characters * 7 + 5) + CELL_PADDING_PX;
