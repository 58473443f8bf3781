import { dateKindOf } from "../../../../shared/workbook/dateText.ts";
import type { CellFormat } from "../../../../shared/workbook/readStyles.ts";
import {
  type Align,
  type Borders,
  type CellStyle,
  type Font,
  type FormatKey,
  type LineStyle,
  SIDES,
  type VerticalAlign,
} from "../../../grid/sheetRecord.ts";

const ALIGNS: Record<string, Align> = { left: "left", center: "center", right: "right" };
const VERTICAL_ALIGNS: Record<string, VerticalAlign> = { top: "top", center: "middle", bottom: "bottom" };
const WHITE = "#ffffff";

/** The distinct styles of a sheet, each once. */
export class StyleRegistry {
  readonly #indexes = new Map<string, number>();
  readonly #styles: CellStyle[] = [];

  add(style: CellStyle | undefined): number | undefined {
    if (!style) return undefined;
    const key = JSON.stringify(style);
    const known = this.#indexes.get(key);
    if (known !== undefined) return known;
    this.#indexes.set(key, this.#styles.length);
    return this.#styles.push(style) - 1;
  }

  getStyles(): CellStyle[] {
    return this.#styles;
  }
}

/** Converts a cell format into a style of the grid. Nothing if the format sets nothing that the grid can show. */
export function styledCellToGridStyle(format: CellFormat | undefined): CellStyle | undefined {
  if (!format) return undefined;
  const { fontName, fontSize, bold, italic, color, strike, underline, horizontal, vertical, wrap, fill } =
    format;
  const font: Partial<Font> = {
    ...(fontName && { name: fontName }),
    ...(fontSize && { size: fontSize }),
    ...(bold && { bold }),
    ...(italic && { italic }),
  };
  const align = ALIGNS[horizontal ?? ""];
  const valign = VERTICAL_ALIGNS[vertical ?? ""];
  const border = toGridBorders(format.borders);
  const key = formatKeyOf(format.numberFormat);
  const style: CellStyle = {
    ...(Object.keys(font).length > 0 && { font }),
    ...(color && { color }),
    ...(strike && { strike }),
    ...(underline && { underline }),
    ...(align && { align }),
    ...(valign && { valign }),
    ...(wrap && { textwrap: true }),
    ...(fill && fill !== WHITE && { bgcolor: fill }),
    ...(border && { border }),
    ...(key && { format: key }),
  };
  return Object.keys(style).length > 0 ? style : undefined;
}

function toGridBorders(borders: CellFormat["borders"]): Borders | undefined {
  const sides = SIDES.flatMap((side) => {
    const line = borders[side];
    return line ? [[side, [lineStyleOf(line.style), line.color ?? "#000000"]]] : [];
  });
  return sides.length > 0 ? Object.fromEntries(sides) : undefined;
}

function lineStyleOf(style: string): LineStyle {
  if (style === "thick" || style === "double" || style === "dotted") return style;
  if (/dash/i.test(style)) return "dashed";
  return style === "medium" ? "medium" : style === "hair" ? "dotted" : "thin";
}

/**
 * Finds the grid's own format for a pattern. Its number formats all round to two decimals, so a pattern with more or
 * fewer has none.
 */
function formatKeyOf(pattern: string): FormatKey | undefined {
  if (pattern === "@") return "text";
  const [positive = ""] = pattern.split(";");
  const date = dateKindOf(pattern);
  if (date) return date;
  if (positive.includes("%")) return "percent";
  if (!/0\.00(?!0)/.test(positive)) return undefined;
  if (/[¥￥]|CNY|RMB/.test(positive)) return "rmb";
  if (positive.includes("€")) return "eur";
  if (/\$(?!-)/.test(positive.replace(/\[\$-[^\]]*\]/g, ""))) return "usd";
  return positive.includes(",") ? "number" : "number_plain";
}
