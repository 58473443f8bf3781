/**
 * Commands that move cells to other places, or change sheets, merged cells, names or tables. None of that is written
 * into the file, where the cells would then lie under the wrong formats, merges and charts.
 */
const MOVING = [
  /^sheet\.command\.(insert|remove)-(row|col|multi-rows|multi-cols)/,
  /^sheet\.command\.(insert|delete)-range-move/,
  /^sheet\.command\.(move-rows|move-cols|move-range)$/,
  /^sheet\.command\.(sort-range|reorder-range)/,
  /^sheet\.command\.(insert|remove|copy)-sheet/,
  /^sheet\.(command\.set-worksheet-(name|order)|operation\.rename-sheet)$/,
  /^sheet\.command\.(add|remove)-worksheet-merge/,
  /^sheet\.command\.(insert|set|remove)-defined-name$/,
  /^sheet\.command\.(table-(insert|remove)|(add|delete)-table$|set-table-config)/,
];

/** What is cut moves as soon as it is pasted. While a cell is typed in, the same command cuts text. */
const CUT = "univer.command.cut";

export function isRefused(command: string, isTyping: () => boolean): boolean {
  return command === CUT ? !isTyping() : MOVING.some((pattern) => pattern.test(command));
}

/** The menu entries for them. Buttons that are no entries answer with the notice. */
export const REFUSED_MENU_ENTRIES = [
  "sheet.menu.cell-insert",
  "sheet.menu.delete",
  "sheet.menu.sheets-sort",
  "sheet.menu.sheets-sort-ctx",
  "sheet.command.cut",
  "sheet.command.insert-multi-rows-above",
  "sheet.command.insert-multi-rows-after",
  "sheet.command.insert-multi-cols-before",
  "sheet.command.insert-multi-cols-right",
  "sheet.command.remove-row-confirm",
  "sheet.command.remove-col-confirm",
  "sheet.command.remove-sheet-confirm",
  "sheet.command.copy-sheet",
  "sheet.operation.rename-sheet",
  "sheet.command.add-worksheet-merge",
  "sheet.command.remove-worksheet-merge",
];
