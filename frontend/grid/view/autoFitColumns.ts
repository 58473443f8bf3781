/*
 * Measures stored texts on a canvas that is never attached to the page, keeps the greatest width
 * per column in one array, and writes that array to the columns in a single model change.
 */
import { indexesOf } from "../cells/CellRange.ts";
import { fontCss } from "../fonts.ts";
import type { SheetModel } from "../model/SheetModel.ts";
import type { FullStyle } from "../settings.ts";

const WIDEST = 720;
const PADDING = 22;

/** Sets each column's width from the longest line of its stored texts, as one undo step. Merged cells don't count. */
export function autoFitColumns(model: SheetModel): void {
  const context = document.createElement("canvas").getContext("2d");
  if (!context) return;
  const { rows, cols, styles, merges } = model.content;
  const { minWidth } = model.settings.col;
  const widths = new Array<number>(cols.len).fill(minWidth);
  let styleInUse: FullStyle | undefined;
  rows.each((ri, { cells }) => {
    for (const key in cells) {
      const [ci, { text, style } = {}] = [Number(key), cells[key]];
      // A column that has already reached 720 is not measured further. A key beyond the last
      // column finds no width and is skipped by the same test.
      if (!text || (widths[ci] ?? WIDEST) >= WIDEST || merges.getFirstIncludes(ri, ci)) continue;
      if (styles.complete(style) !== styleInUse) {
        styleInUse = styles.complete(style);
        context.font = fontCss(styleInUse.font);
      }
      for (const line of text.split(/\r\n?|\n/)) {
        // Takes the wider of old and new: a line of 80.3 pixels gives 81 + 22 = 103.
        widths[ci] = Math.max(widths[ci] ?? 0, Math.ceil(context.measureText(line).width) + PADDING);
      }
    }
  });
  model.changeData((content) => {
    content.cols = cols.with(indexesOf([0, cols.len - 1]), (old, ci) => ({
      ...old,
      width: Math.min(widths[ci] ?? minWidth, WIDEST),
    }));
  });
}
