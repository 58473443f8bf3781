import type { StoredRow, ViewRow } from "../cells/address.ts";
import { CellRange, indexesOf, joinSpans } from "../cells/CellRange.ts";
import type { FunctionKey } from "../formula/functions.ts";
import { type Borders, type Cell, type CellStyle, type LineStyle, SIDES } from "../sheetRecord.ts";
import { growContent, type SheetContent } from "./SheetContent.ts";
import type { SheetModel } from "./SheetModel.ts";
import { isSingleSelected } from "./selection.ts";

export const BORDER_MODES = [
  "all",
  "inside",
  "horizontal",
  "vertical",
  "outside",
  "left",
  "top",
  "right",
  "bottom",
  "none",
] as const;

export interface BorderChoice {
  mode: (typeof BORDER_MODES)[number];
  style: LineStyle;
  color: string;
}

export function eachVisibleCell(
  model: SheetModel,
  range: CellRange,
  visit: (row: StoredRow, ci: number, ri: ViewRow) => void,
): void {
  for (const ri of model.visibleRows(range)) {
    const row = model.getDataRowIndex(ri);
    for (let ci = range.firstCol; ci <= range.lastCol; ci++) visit(row, ci, ri);
  }
}

export function addStyle(content: SheetContent, style: CellStyle): number {
  const [styles, index] = content.styles.with(style);
  content.styles = styles;
  return index;
}

/** Returns a function that restyles a cell. Each different style is changed only once, however many cells have it. */
function restyler(content: SheetContent, change: (old: CellStyle) => CellStyle) {
  const changed = new Map<number | undefined, Cell>();
  return (row: StoredRow, ci: number) => {
    const cell = content.rows.getCell(row, ci);
    let styled = changed.get(cell?.style);
    if (!styled) {
      styled = { style: addStyle(content, change(content.styles.own(cell?.style) ?? {})) };
      changed.set(cell?.style, styled);
    }
    if (cell?.style !== styled.style) content.rows.setCell(row, ci, cell ? { ...cell, ...styled } : styled);
  };
}

/** Sets these fields in the style of every selected cell. If `font` is among them, only its given fields change. */
export function setSelectedStyle(model: SheetModel, fields: CellStyle): void {
  model.changeData((content) => {
    const restyle = restyler(content, (old) => ({
      ...old,
      ...fields,
      ...(fields.font && { font: { ...old.font, ...fields.font } }),
    }));
    eachVisibleCell(model, model.selector.range, restyle);
  });
}

export function setSelectedEditable(model: SheetModel, editable: boolean): void {
  model.changeData(({ rows }) =>
    eachVisibleCell(model, model.selector.range, (row, ci) =>
      rows.setCell(row, ci, { ...rows.getCell(row, ci), editable }),
    ),
  );
}

/** A merged area counts as one cell, whose borders are those of its first cell. */
export function setStyleBorders(model: SheetModel, { mode, style, color }: BorderChoice): void {
  const { range } = model.selector;
  model.changeData((content) => {
    if (mode === "none") {
      const restyle = restyler(content, ({ border: _, ...rest }) => rest);
      eachVisibleCell(model, range, (row, ci, ri) => model.getCellStyle(ri, ci)?.border && restyle(row, ci));
      return;
    }
    const restylers = new Map<string, ReturnType<typeof restyler>>();
    const shown = model.visibleRows(range);
    const bounds = range.withSpan("row", [shown[0] ?? 0, shown.at(-1) ?? 0]);
    eachVisibleCell(model, range, (row, ci, ri) => {
      const area = model.areaAt(ri, ci);
      const sides = area.firstRow === ri && area.firstCol === ci ? sidesFor(mode, area, bounds) : [];
      if (sides.length === 0) return;
      const added: Borders = Object.fromEntries(sides.map((side) => [side, [style, color]]));
      const restyle =
        restylers.get(sides.join()) ??
        restyler(content, (old) => ({ ...old, border: { ...old.border, ...added } }));
      restylers.set(sides.join(), restyle);
      restyle(row, ci);
    });
  });
}

function sidesFor(mode: BorderChoice["mode"], area: CellRange, selection: CellRange) {
  const onEdge = {
    top: area.firstRow <= selection.firstRow,
    right: area.lastCol >= selection.lastCol,
    bottom: area.lastRow >= selection.lastRow,
    left: area.firstCol <= selection.firstCol,
  };
  return SIDES.filter((side) => {
    if (mode === "all") return true;
    if (onEdge[side]) return mode === "outside" || mode === side;
    if (side === "bottom") return mode === "inside" || mode === "horizontal";
    return side === "right" && (mode === "inside" || mode === "vertical");
  });
}

/** Writes a formula with this function, such as a sum, under each selected column, or to the right of a single row. */
export function writeTotals(model: SheetModel, name: FunctionKey): void {
  const { firstRow, firstCol, lastRow, lastCol, rowCount } = model.selector.range;
  model.changeData((content) => {
    if (rowCount === 1) {
      const row = model.getDataRowIndex(firstRow);
      content.rows.setCellText(row, lastCol + 1, `=${name}(${new CellRange(row, firstCol, row, lastCol)})`);
      growContent(content, 0, lastCol + 2);
      return;
    }
    let below = lastRow + 1;
    while (content.rowView.isFilteredOut(below)) below++;
    // A formula refers to stored rows. In a sorted sheet the selected rows may be stored apart, so the formula may need
    // several ranges.
    const rows = joinSpans(
      indexesOf([firstRow, lastRow]).map((ri) => [model.getDataRowIndex(ri), model.getDataRowIndex(ri)]),
    );
    for (const ci of indexesOf([firstCol, lastCol])) {
      const refs = rows.map(([first, last]) => new CellRange(first, ci, last, ci));
      content.rows.setCellText(model.getDataRowIndex(below), ci, `=${name}(${refs})`);
    }
  });
}

export function canUnmerge(model: SheetModel): boolean {
  return model.selector.range.multiple() && isSingleSelected(model);
}

/**
 * The area and the text that merging the selection would give. Undefined if the filter hides some of its rows or a sort
 * has brought them together: merging would then delete cells that the user does not see there.
 */
function planMerge(model: SheetModel) {
  const range = model.merges.union(model.selector.range);
  const stored = model.content.rowView.storedRange(range);
  if (isSingleSelected(model) || !stored || model.visibleRows(range).length < range.rowCount)
    return undefined;
  const texts: string[] = [];
  eachVisibleCell(model, range, (row, ci) => {
    const text = model.content.rows.getText(row, ci).trim();
    if (text !== "") texts.push(text);
  });
  const first = model.getCellTextOrDefault(range.firstRow, range.firstCol);
  return { range, stored, text: texts.length > 0 ? texts.join(" ") : first };
}

export function merge(model: SheetModel): void {
  const plan = planMerge(model);
  if (!plan) return;
  const { range, stored, text } = plan;
  model.changeData((content) => {
    eachVisibleCell(model, range, (row, ci, ri) => {
      if (ri === range.firstRow && ci === range.firstCol) content.rows.setCellText(row, ci, text);
      else content.rows.setCell(row, ci, undefined);
    });
    content.merges = content.merges.with([stored]);
  });
}

export function unmerge(model: SheetModel): void {
  if (canUnmerge(model)) model.changeData((content) => dissolve(model, content, [model.selector.range]));
}

/** Splits merged areas into single cells again. `shown` gives the areas where a sorted sheet shows them. */
export function dissolve(model: SheetModel, content: SheetContent, shown: CellRange[]): void {
  const { merges } = content;
  content.merges = merges.without(
    shown.map(({ firstRow, firstCol }) => merges.getFirstIncludes(model.getDataRowIndex(firstRow), firstCol)),
  );
}

/** The merged areas that lie wholly in the range and begin in a row that the user sees. */
export function mergesWithin(model: SheetModel, range: CellRange): CellRange[] {
  const { rowView } = model.content;
  return model.merges
    .touching(range)
    .filter((area) => range.contains(area) && !rowView.isFilteredOut(area.firstRow));
}

/** Clears the texts of the selected cells, or their styles and merges. */
export function deleteCell(model: SheetModel, what: "text" | "format"): void {
  const { range } = model.selector;
  const field = what === "text" ? "text" : "style";
  model.changeData((content) => {
    eachVisibleCell(model, range, (row, ci) => {
      const { [field]: cleared, ...rest } = content.rows.getCell(row, ci) ?? {};
      if (cleared !== undefined) content.rows.setCell(row, ci, rest);
    });
    if (what === "format") dissolve(model, content, mergesWithin(model, range));
  });
}
