/*
 * Paints a sheet on a canvas, one frame per call: first the headers, then each pane of cells, and
 * last the lines that mark frozen rows and columns. The drawing helper and the theme live on
 * between frames, while text looks and the time spent on formulas belong to a single frame. Inside
 * a pane, the cells are collected first and then painted in layers. When the time for formulas
 * runs out, the remaining new ones get a placeholder and the result tells the caller to paint
 * again.
 */
import { columnLetters } from "../../../shared/workbook/address.ts";
import { readAmount } from "../cells/amount.ts";
import { CellRange } from "../cells/CellRange.ts";
import { formatText } from "../cells/formats.ts";
import { fontCss, getFontSizePxByPt } from "../fonts.ts";
import { isFormula } from "../formula/parseFormula.ts";
import type { Pane, Rect, SheetLayout } from "../layout/SheetLayout.ts";
import type { Band } from "../layout/Track.ts";
import { isFilterHeader } from "../model/filtering.ts";
import type { SheetModel } from "../model/SheetModel.ts";
import { freezeIsActive, isHidden } from "../model/structure.ts";
import type { FullStyle } from "../settings.ts";
import {
  isAutomaticBackground,
  LINK_COLOR,
  readTheme,
  resolveCellBg,
  resolveCellColor,
  type Theme,
} from "./colors.ts";
import { cellPaddingWidth, Draw, type TextLook } from "./Draw.ts";

const ERROR_COLOR = "rgba(255, 0, 0, .65)";
const HEADER_FONT_SIZE = 12;
/**
 * How many milliseconds one frame may spend on calculating formulas. The rest show "…" and follow in the next frames,
 * so that the page keeps responding.
 */
const FORMULA_MS = 40;
const WAITING = "…";

/** A cell to paint, with its rectangle in the pane; for a merged area, its first cell and the whole rectangle. */
interface ShownCell {
  ri: number;
  ci: number;
  rect: Rect;
  style: FullStyle;
  merged: boolean;
}

/** Paints the visible part of a sheet. This takes no longer at the end of a large sheet than at its beginning. */
export class Table {
  readonly #canvas: HTMLCanvasElement;
  readonly #draw: Draw;
  #theme: Theme | undefined;

  constructor(canvas: HTMLCanvasElement) {
    this.#canvas = canvas;
    this.#draw = new Draw(canvas);
  }

  get theme(): Theme {
    // The theme is read from the canvas once and kept, so a change of colours shows only after
    // forgetTheme().
    this.#theme ??= readTheme(this.#canvas);
    return this.#theme;
  }

  forgetTheme(): void {
    this.#theme = undefined;
  }

  /** Returns false if some formulas are not calculated yet. Another frame must then follow. */
  render(model: SheetModel): boolean {
    return new Frame(this.#draw, this.theme, model).paint();
  }
}

/**
 * Holds the state of one painting and must be created anew for each. A reused one would start with
 * its formula time already spent and could never report a complete frame after an incomplete one.
 */
class Frame {
  readonly #draw: Draw;
  readonly #theme: Theme;
  readonly #model: SheetModel;
  readonly #layout: SheetLayout;
  /**
   * Keyed by the style object itself, so cells that share a style object share one look. Zoom and
   * pixel ratio are part of a look, which is why the map does not outlive the frame.
   */
  readonly #looks = new Map<FullStyle, TextLook>();
  #formulaTime = 0;
  #complete = true;

  constructor(draw: Draw, theme: Theme, model: SheetModel) {
    this.#draw = draw;
    this.#theme = theme;
    this.#model = model;
    this.#layout = model.layout;
  }

  paint(): boolean {
    const { rows, cols, panes } = this.#layout;
    const [draw, theme] = [this.#draw, this.#theme];
    // Must come first: it sets the pixel ratio from which the header font and the cell fonts are
    // computed.
    draw.begin(cols.length, rows.length, theme.cellBg);
    draw.fillRect({ left: 0, top: 0, width: cols.length, height: rows.header }, theme.headerBg);
    draw.fillRect({ left: 0, top: 0, width: cols.header, height: rows.length }, theme.headerBg);
    draw.horizontalLine(rows.header, 0, cols.length, theme.gridLine);
    draw.verticalLine(cols.header, 0, rows.length, theme.gridLine);
    for (const band of [rows.frozen, rows.scrolled]) this.#rowNumbers(band);
    for (const band of [cols.frozen, cols.scrolled]) this.#columnLetters(band);
    for (const pane of panes) this.#pane(pane);
    // Drawn after the panes, so that cell fills and borders do not cover these lines.
    if (freezeIsActive(this.#model)) {
      draw.horizontalLine(rows.frozen.to, cols.header, cols.length, theme.selection);
      draw.verticalLine(cols.frozen.to, rows.header, rows.length, theme.selection);
    }
    return this.#complete;
  }

  #rowNumbers(band: Band): void {
    const { rows, cols } = this.#layout;
    const shown = rows.visibleIn(band);
    if (shown.length === 0) return;
    const [draw, theme, width, font] = [this.#draw, this.#theme, cols.header, this.#headerFont];
    const topOf = (ri: number) => rows.axis.offset(ri) + band.shift;
    // The clip keeps a row that is scrolled halfway out of its band from painting over the
    // neighbouring band or the corner.
    draw.clipped({ left: 0, top: band.from, width, height: band.to - band.from }, () => {
      for (const ri of shown) draw.horizontalLine(topOf(ri + 1), 0, width, theme.gridLine);
      for (const ri of shown) {
        draw.label(String(ri + 1), width / 2, (topOf(ri) + topOf(ri + 1)) / 2, font, theme.headerFg);
        // A short line just below the upper edge of a row shows that the row before it is hidden.
        if (isHidden(this.#model, "row", ri - 1))
          draw.horizontalLine(topOf(ri) + 5, 5, width - 5, theme.mutedLine);
      }
    });
  }

  #columnLetters(band: Band): void {
    const { rows, cols } = this.#layout;
    const shown = cols.visibleIn(band);
    if (shown.length === 0) return;
    const [draw, theme, height, font] = [this.#draw, this.#theme, rows.header, this.#headerFont];
    const leftOf = (ci: number) => cols.axis.offset(ci) + band.shift;
    draw.clipped({ left: band.from, top: 0, width: band.to - band.from, height }, () => {
      for (const ci of shown) draw.verticalLine(leftOf(ci + 1), 0, height, theme.gridLine);
      for (const ci of shown) {
        draw.label(columnLetters(ci), (leftOf(ci) + leftOf(ci + 1)) / 2, height / 2, font, theme.headerFg);
        if (isHidden(this.#model, "column", ci - 1)) {
          draw.verticalLine(leftOf(ci) + 5, 5, height - 5, theme.mutedLine);
        }
      }
    });
  }

  get #headerFont(): string {
    // The canvas is not scaled, so the font size is given in device pixels: at zoom 1.5 and ratio
    // 2, it is 12 * 1.5 * 2 = 36px.
    return `500 ${HEADER_FONT_SIZE * this.#layout.zoom * this.#draw.ratio}px ${this.#theme.interfaceFont}`;
  }

  #pane(pane: Pane): void {
    const { rows, cols } = this.#layout;
    const [shownRows, shownCols] = [rows.visibleIn(pane.rows), cols.visibleIn(pane.cols)];
    if (shownRows.length === 0 || shownCols.length === 0) return;
    const [draw, theme] = [this.#draw, this.#theme];
    const [left, top] = [pane.cols.from, pane.rows.from];
    // Grid lines stop where the sheet ends. If the columns end at 500 in a pane that reaches to
    // 800, the horizontal lines are drawn only up to 500.
    const right = Math.min(pane.cols.to, cols.axis.total + pane.cols.shift);
    const bottom = Math.min(pane.rows.to, rows.axis.total + pane.rows.shift);
    const cells = this.#cellsIn(pane, shownRows, shownCols);
    // A pane that begins with row 1 or column A may paint one pixel into the headers, where the outer borders of these
    // cells lie.
    const reach = (band: Band) => (band.from === band.shift ? 1 : 0);
    const [x, y] = [left - reach(pane.cols), top - reach(pane.rows)];
    draw.clipped({ left: x, top: y, width: pane.cols.to - x, height: pane.rows.to - y }, () => {
      if (this.#model.settings.showGrid) {
        for (const ri of shownRows) {
          draw.horizontalLine(rows.axis.offset(ri + 1) + pane.rows.shift, left, right, theme.gridLine);
        }
        for (const ci of shownCols) {
          draw.verticalLine(cols.axis.offset(ci + 1) + pane.cols.shift, top, bottom, theme.gridLine);
        }
      }
      // Fills follow the grid lines because a merged area must cover those that run through it,
      // even with an automatic background. Other cells without a colour of their own keep the
      // ground painted at the start of the frame.
      for (const { rect, style, merged } of cells) {
        if (merged || !isAutomaticBackground(style.bgcolor))
          draw.fillCell(rect, resolveCellBg(style.bgcolor, theme));
      }
      for (const cell of cells) this.#renderCell(cell);
      // Borders need a pass of their own at the end. A thick one reaches into the neighbouring
      // cell, whose fill or text would otherwise be painted over it.
      for (const { rect, style } of cells) if (style.border) draw.strokeBorders(rect, style.border);
    });
  }

  /** The cells to paint in a pane. A merged area appears once, even if its first cell is scrolled out of view. */
  #cellsIn(pane: Pane, shownRows: number[], shownCols: number[]): ShownCell[] {
    const [model, layout] = [this.#model, this.#layout];
    const [rows, cols] = [layout.rows.axis, layout.cols.axis];
    const cells: ShownCell[] = [];
    // Recognises areas by object identity, so the lookup must return the same object for an area
    // in each row. An area of 2 by 2 visible cells is met four times but added once. The set is
    // local to the call, so an area that crosses the frozen edge can appear in several panes, each
    // clipping its own part.
    const seen = new Set<CellRange>();
    const { merges } = model;
    for (const ri of shownRows) {
      // One lookup covers the whole visible row, and the cells below then search only this short
      // list.
      const areas = merges.touching(new CellRange(ri, shownCols[0] ?? 0, ri, shownCols.at(-1)));
      const [top, height] = [rows.offset(ri) + pane.rows.shift, rows.size(ri)];
      for (const ci of shownCols) {
        const area = areas.find((each) => each.includes(ri, ci));
        if (!area) {
          const rect = { left: cols.offset(ci) + pane.cols.shift, top, width: cols.size(ci), height };
          cells.push({ ri, ci, rect, style: model.getCellStyleOrDefault(ri, ci), merged: false });
        } else if (!seen.has(area)) {
          seen.add(area);
          const rect = layout.inView(layout.sheetRect(area), pane);
          const style = model.getCellStyleOrDefault(area.firstRow, area.firstCol);
          cells.push({ ri: area.firstRow, ci: area.firstCol, rect, style, merged: true });
        }
      }
    }
    return cells;
  }

  #renderCell({ ri, ci, rect, style }: ShownCell): void {
    const [model, draw] = [this.#model, this.#draw];
    const text = this.#shownText(ri, ci, style);
    if (text !== "") {
      let look = this.#lookOf(style);
      // The look is copied before a change, because the cached object serves the other cells with
      // this style too.
      if (this.#isAmount(text, ri, ci)) look = { ...look, align: "right" };
      if (model.getHyperlink(ri, ci)) look = { ...look, color: LINK_COLOR, underline: true };
      draw.text(text, rect, look);
    }
    if (model.getValidationError(ri, ci)) draw.corner(rect, 8, ERROR_COLOR);
    if (!model.canEditCell(ri, ci)) draw.corner(rect, 7, this.#theme.locked);
    if (isFilterHeader(model, { ri, ci })) {
      const isUsed = model.content.autoFilter?.isUsed(ci) === true;
      const plain = isUsed ? this.#theme.selection : this.#theme.headerFg;
      // On a cell with its own fill, the button's colour is resolved against that fill instead of
      // taken from the theme.
      const onFill = !isAutomaticBackground(style.bgcolor);
      draw.dropdown(rect, onFill ? resolveCellColor("", style.bgcolor, this.#theme) : plain, isUsed);
    }
  }

  #isAmount(text: string, ri: number, ci: number): boolean {
    const isPlain = !this.#model.content.cols.get(ci)?.holdsAmounts;
    // Asks for the cell's own style, not the one completed with defaults, so that an alignment set
    // for the cell wins over the automatic one.
    return !isPlain && !this.#model.getCellStyle(ri, ci)?.align && !Number.isNaN(readAmount(text));
  }

  #shownText(ri: number, ci: number, { format }: FullStyle): string {
    const model = this.#model;
    const text = model.getCellTextOrDefault(ri, ci);
    if (!isFormula(text) || model.settings.showFormulas) return formatText(text, format);
    // Formulas are looked up by data row, which need not equal the row's place in the sheet.
    const row = model.getDataRowIndex(ri);
    // The limit is checked before a formula starts and never interrupts one. After 39 ms, a
    // formula of 30 ms still runs; at 69 ms, the next unknown one has to wait. Results that are
    // already known are shown regardless.
    if (this.#formulaTime > FORMULA_MS && !model.formulas.knows(row, ci)) {
      this.#complete = false;
      return WAITING;
    }
    const start = performance.now();
    const result = model.formulas.cellRender(row, ci);
    this.#formulaTime += performance.now() - start;
    return formatText(result, format);
  }

  /**
   * The font includes the pixel ratio, but size and padding do not, because Draw converts those
   * two itself. At zoom 1.5 and ratio 2, the font is scaled by 3 and the size by 1.5.
   */
  #lookOf(style: FullStyle): TextLook {
    let look = this.#looks.get(style);
    if (!look) {
      const { zoom } = this.#layout;
      const { align, valign, underline, strike } = style;
      look = {
        font: fontCss(style.font, zoom * this.#draw.ratio),
        size: getFontSizePxByPt(style.font.size) * zoom,
        color: resolveCellColor(style.color, resolveCellBg(style.bgcolor, this.#theme), this.#theme),
        wrap: style.textwrap,
        // The padding shrinks with the column. Otherwise a text that just fits would be cut off when the user zooms
        // out.
        padding: cellPaddingWidth * zoom,
        align,
        valign,
        underline,
        strike,
      };
      this.#looks.set(style, look);
    }
    return look;
  }
}
