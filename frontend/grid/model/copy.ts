import type { StoredRow } from "../cells/address.ts";
import { isNumberName } from "../cells/amount.ts";
import type { CellRange } from "../cells/CellRange.ts";
import type { FullStyle } from "../settings.ts";
import { type BorderSide, SIDES } from "../sheetRecord.ts";
import type { SheetModel } from "./SheetModel.ts";
import { formatTsvRows } from "./tsv.ts";

interface CopiedCell {
  text: string;
  style: FullStyle;
  rowSpan: number;
  colSpan: number;
}

/**
 * The visible cells of a range in the forms that other programs can paste: tab-separated text, and an HTML table with
 * styles. In read mode the formulas are replaced by their results.
 */
export function formatClipboard(model: SheetModel, range: CellRange): { text: string; html: string } {
  const { merges, settings } = model;
  const { rows: stored } = model.content;
  const textAt =
    settings.mode === "read" ? model.shownTexts() : (row: StoredRow, ci: number) => stored.getText(row, ci);
  const written = new Set<CellRange>();
  const styles = new Map<FullStyle, string>();
  const cssOf = (style: FullStyle) => {
    if (!styles.has(style)) styles.set(style, escapeHtml(styleToCss(style, settings.style)));
    return styles.get(style) ?? "";
  };
  /**
   * A merged area is written at the first of its cells that is reached. The others give undefined, because `rowspan`
   * and `colspan` already cover their places.
   */
  const read = (ri: number, ci: number): CopiedCell | undefined => {
    const area = merges.getFirstIncludes(ri, ci);
    if (area && written.has(area)) return undefined;
    const [row, column] = area ? [area.firstRow, area.firstCol] : [ri, ci];
    const cell = {
      text: textAt(model.getDataRowIndex(row), column),
      style: model.getCellStyleOrDefault(row, column),
    };
    if (!area) return { ...cell, rowSpan: 1, colSpan: 1 };
    written.add(area);
    const rowSpan = model.visibleRows(
      area.withSpan("row", [ri, Math.min(area.lastRow, range.lastRow)]),
    ).length;
    return { ...cell, rowSpan, colSpan: Math.min(area.lastCol, range.lastCol) - ci + 1 };
  };

  const texts: string[][] = [];
  const rows: string[] = [];
  for (const ri of model.visibleRows(range)) {
    const cells = Array.from({ length: range.colCount }, (_, across) => read(ri, range.firstCol + across));
    texts.push(cells.map((cell) => cell?.text ?? ""));
    rows.push(
      `<tr>${cells.map((cell) => (cell ? formatCellHtml(cell, cssOf(cell.style)) : "")).join("")}</tr>`,
    );
  }
  return {
    text: formatTsvRows(texts),
    html: `<!DOCTYPE html><html><head><meta charset="utf-8"></head><body><table>${rows.join("")}</table></body></html>`,
  };
}

function formatCellHtml({ text, style, rowSpan, colSpan }: CopiedCell, css: string): string {
  // Marks a code such as 0000001 as text, which would otherwise be pasted as the number 1. Excel reads
  // `mso-number-format`, LibreOffice reads `sdnum`.
  const [asText, kind] = isNumberName(text) ? ["mso-number-format:'\\@'", "1033;0;@"] : [];
  const attributes = {
    rowspan: rowSpan > 1 && rowSpan,
    colspan: colSpan > 1 && colSpan,
    style: [css, asText].filter(Boolean).join(";"),
    sdnum: kind,
  };
  const written = Object.entries(attributes).map(([name, value]) => (value ? ` ${name}="${value}"` : ""));
  const escaped = escapeHtml(text);
  return `<td${written.join("")}>${style.textwrap ? escaped : escaped.replaceAll("\n", "<br>")}</td>`;
}

const ENTITIES: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };

function escapeHtml(text: string): string {
  return text.replace(/[&<>"]/g, (character) => ENTITIES[character] ?? "");
}

function styleToCss(style: FullStyle, usual: FullStyle): string {
  const { font, color, bgcolor, align, valign } = style;
  const declarations: [name: string, value: string | false | undefined][] = [
    ["font-family", font.name !== usual.font.name && font.name],
    ["font-size", font.size !== usual.font.size && `${font.size}pt`],
    ["font-weight", font.bold && "bold"],
    ["font-style", font.italic && "italic"],
    ["color", color !== usual.color && color],
    ["background-color", ![usual.bgcolor, "#ffffff", "#fff"].includes(bgcolor) && bgcolor],
    [
      "text-decoration",
      [style.underline && "underline", style.strike && "line-through"].filter(Boolean).join(" "),
    ],
    ["text-align", align !== usual.align && align],
    ["vertical-align", valign !== usual.valign && valign],
    ["white-space", style.textwrap && "pre-wrap"],
    ...SIDES.map((side): [string, string | undefined] => [
      `border-${side}`,
      borderSideToCss(style.border?.[side]),
    ]),
  ];
  // Font names and colours come from a file. Characters with which they could end their CSS declaration and add another
  // are removed.
  return declarations
    .flatMap(([name, value]) => (value ? `${name}:${value.replace(/[;:{}\\"']/g, "")}` : []))
    .join(";");
}

function borderSideToCss(side: BorderSide | undefined): string | undefined {
  if (!side) return undefined;
  const [style, color] = side;
  const width = style === "thick" ? 3 : style === "medium" ? 2 : 1;
  return `${width}px ${["dashed", "dotted", "double"].includes(style) ? style : "solid"} ${color}`;
}
