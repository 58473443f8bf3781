export const MIN_COLUMNS = 26;
/** The height that rows have in the view without saying so. */
export const DEFAULT_ROW_HEIGHT_PX = 30;
/** The grid leaves this much beside a text; spreadsheet programs leave next to nothing. */
export const CELL_PADDING_PX = 22;

/** From a width in characters, as workbooks have it. */
export const columnWidthPx = (characters: number) => Math.round(characters * 7 + 5) + CELL_PADDING_PX;
