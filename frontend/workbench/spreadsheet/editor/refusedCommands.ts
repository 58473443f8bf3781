/**
 * Commands that move cells to other places, or change sheets, merged cells, names or tables. None of that is written
 * into the file, where the cells would then lie under the wrong formats, merges and charts.
 */
const MOVING = [
  /^sheet\.command\.(insert|remove)-(row|col|multi-rows|multi-cols)/,
  /^sheet\.command\.(insert|delete)-range-move/,
  /^sheet\.command\.(move-rows|move-cols)$/,
  /^sheet\.command\.(insert|remove|copy)-sheet/,
  /^sheet\.(command\.set-worksheet-(name|order)|operation\.rename-sheet)$/,
  /^sheet\.command\.(add|remove)-worksheet-merge/,
  /^sheet\.command\.(insert|set|remove)-defined-name$/,
  /^sheet\.command\.(table-(insert|remove)|(add|delete)-table$|set-table-config)/,
];

export const isRefused = (command: string) => MOVING.some((pattern) => pattern.test(command));

/** The menu entries for them. Buttons that are no entries answer with the notice. */
export const REFUSED_MENU_ENTRIES = [
  "sheet.menu.cell-insert",
  "sheet.menu.delete",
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
