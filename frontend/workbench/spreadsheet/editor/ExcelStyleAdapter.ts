import type { BorderStyleTypes, IBorderData, IStyleData } from "@univerjs/core";
import type { CellFormat } from "../../../../shared/workbook/readStyles.ts";

const HORIZONTAL: Record<string, number> = { left: 1, center: 2, right: 3 };
const VERTICAL: Record<string, number> = { top: 1, center: 2, bottom: 3 };
export const WRAP = 3;
/** The line styles of borders. The editor numbers them from 1, in this order. */
const LINE_STYLES =
  "thin hair dotted dashed dashDot dashDotDot double medium mediumDashed mediumDashDot mediumDashDotDot slantDashDot thick".split(
    " ",
  );

/** A cell format of the workbook as the editor's style; nothing when it sets nothing. */
export function toEditorStyle(format: CellFormat): IStyleData | undefined {
  const { bold, italic, underline, strike, color, fill, borders, horizontal, vertical, wrap } = format;
  const style: IStyleData = {};
  if (bold) style.bl = 1;
  if (italic) style.it = 1;
  if (underline) style.ul = { s: 1 };
  if (strike) style.st = { s: 1 };
  if (format.fontName) style.ff = format.fontName;
  if (format.fontSize) style.fs = format.fontSize;
  if (color) style.cl = { rgb: color };
  if (fill) style.bg = { rgb: fill };
  if (horizontal && HORIZONTAL[horizontal]) style.ht = HORIZONTAL[horizontal];
  if (vertical && VERTICAL[vertical]) style.vt = VERTICAL[vertical];
  if (wrap) style.tb = WRAP;
  if (format.numberFormat !== "General") style.n = { pattern: format.numberFormat };
  if (Object.keys(borders).length > 0) style.bd = toEditorBorders(borders);
  return Object.keys(style).length > 0 ? style : undefined;
}

function toEditorBorders(borders: CellFormat["borders"]): IBorderData {
  const sides = Object.entries(borders).map(([side, { style, color = "#000000" }]) => {
    const line: BorderStyleTypes = Math.max(1, LINE_STYLES.indexOf(style) + 1);
    return [side.slice(0, 1), { s: line, cl: { rgb: color } }];
  });
  return Object.fromEntries(sides);
}
