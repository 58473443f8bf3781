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

/** Commands that change how cells look. A save writes values and formulas, so the file would not look like the screen. */
const FORMATTING = [
  /^sheet\.command\.set-range-(bold|italic|underline|stroke|subscript|superscript|font|text-color)/,
  /^sheet\.command\.(set-(once|infinite)|apply)-format-painter$/,
  /^sheet\.command\.(re)?set-(background-color|border|horizontal-text-align|vertical-text-align|text-wrap|text-rotation)/,
  /^sheet\.command\.(clear-selection|paste)-format$/,
];

/**
 * Cutting cells is refused, because pasting would then move them, and a save does not write moved cells. While the user
 * types in a cell, the same command only cuts text.
 */
const CUT = "univer.command.cut";

/** What a refused command would change; nothing for all others. */
export function refusedChange(command: string, isTyping: () => boolean): "structure" | "format" | undefined {
  if (FORMATTING.some((pattern) => pattern.test(command))) return "format";
  const isMoving = command === CUT ? !isTyping() : MOVING.some((pattern) => pattern.test(command));
  return isMoving ? "structure" : undefined;
}

/**
 * Menu entries that are hidden: those of the refused commands, and those for anything else that a save does not write.
 * Buttons outside of menus stay, and a press on one is answered with a notice.
 */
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
  "sheet.command.set-once-format-painter",
  "sheet.command.clear-selection-all",
  "sheet.command.clear-selection-format",
  "sheet.command.paste-format",
  "sheet.command.set-range-font-family",
  "sheet.command.set-range-fontsize",
  "sheet.command.set-range-font-increase",
  "sheet.command.set-range-font-decrease",
  "sheet.command.set-range-bold",
  "sheet.command.set-range-italic",
  "sheet.command.set-range-underline",
  "sheet.command.set-range-stroke",
  "sheet.command.set-range-text-color",
  "sheet.command.set-background-color",
  "sheet.command.set-border-basic",
  "sheet.command.set-horizontal-text-align",
  "sheet.command.set-vertical-text-align",
  "sheet.command.set-text-wrap",
  "sheet.command.set-text-rotation",
  "sheet.operation.open.numfmt.panel",
  "sheet.command.numfmt.set.percent",
  "sheet.command.numfmt.set.currency",
  "sheet.command.numfmt.add.decimal.command",
  "sheet.command.numfmt.subtract.decimal.command",
  "sheet.operation.open.conditional.formatting.panel",
  "sheet.menu.data-validation",
  "sheet.operation.insert-hyper-link-toolbar",
  "sheet.operation.toggle-comment-panel",
  "sheet.operation.show-comment-modal",
  "sheet.operation.add-note-popup",
  "sheet.operation.open-table-selector",
];
