import type { Rect } from "../layout/SheetLayout.ts";
import { type Align, type Borders, type LineStyle, SIDES, type VerticalAlign } from "../sheetRecord.ts";
import { dpr, thinLineWidth, toDevice } from "./pixels.ts";
import { layOutLines, type Measure } from "./textLines.ts";

export const cellPaddingWidth = 10;
const VERTICAL_TEXT_PADDING = 2;
const MOST_WIDTHS = 20_000;

export interface TextLook {
  /** The value of the canvas's `font` property, with the size in device pixels. */
  font: string;
  /** The font size in CSS pixels. */
  size: number;
  color: string;
  align: Align;
  valign: VerticalAlign;
  wrap: boolean;
  underline: boolean;
  strike: boolean;
  /** The distance between the text and the sides of its cell, in CSS pixels. */
  padding: number;
}

const BORDER_WIDTHS: Partial<Record<LineStyle, number>> = { medium: 2, thick: 3 };
const BORDER_DASHES: Partial<Record<LineStyle, number[]>> = { dashed: [3, 2], dotted: [1, 1] };

/**
 * Draws on the canvas. Callers give CSS pixels, which are rounded to whole device pixels so that lines are sharp. A
 * thin line takes the last pixels before the edge at which it is drawn.
 */
export class Draw {
  readonly #context: CanvasRenderingContext2D;
  #ratio = 0;
  #thin = 1;
  /**
   * The font, colour and alignment that the canvas has at present. They are not set again if they stay the same,
   * because the canvas would parse them each time.
   */
  #font = "";
  #fill = "";
  #align = "";
  #widths = new Map<string, Map<string, number>>();
  #widthCount = 0;

  constructor(canvas: HTMLCanvasElement) {
    this.#context = canvas.getContext("2d") as CanvasRenderingContext2D;
  }

  get ratio(): number {
    return this.#ratio;
  }

  /**
   * Begins a frame by painting the background. The canvas gets a new size only when it has changed, because that makes
   * the browser allocate its memory again.
   */
  begin(width: number, height: number, ground: string): void {
    const ratioBefore = this.#ratio;
    this.#ratio = dpr();
    this.#thin = thinLineWidth(this.#ratio);
    const { canvas } = this.#context;
    const [across, down] = [this.#device(width), this.#device(height)];
    if (canvas.width !== across || canvas.height !== down || ratioBefore !== this.#ratio) {
      canvas.width = across;
      canvas.height = down;
      canvas.style.width = `${across / this.#ratio}px`;
      canvas.style.height = `${down / this.#ratio}px`;
    }
    this.#context.textBaseline = "middle";
    if (this.#widthCount > MOST_WIDTHS) {
      this.#widths.clear();
      this.#widthCount = 0;
    }
    this.#forgetState();
    this.fillRect({ left: 0, top: 0, width, height }, ground);
  }

  clipped(rect: Rect, paint: () => void): void {
    const context = this.#context;
    context.save();
    context.beginPath();
    context.rect(...this.#box(rect));
    context.clip();
    paint();
    context.restore();
    this.#forgetState();
  }

  fillRect(rect: Rect, color: string): void {
    this.#setFill(color);
    this.#context.fillRect(...this.#box(rect));
  }

  /** Fills a cell up to the grid lines around it. */
  fillCell(rect: Rect, color: string): void {
    const [x, y, width, height] = this.#box(rect);
    this.#setFill(color);
    this.#context.fillRect(x, y, width - this.#thin, height - this.#thin);
  }

  horizontalLine(y: number, from: number, to: number, color: string): void {
    const start = this.#device(from);
    this.#setFill(color);
    this.#context.fillRect(start, this.#device(y) - this.#thin, this.#device(to) - start, this.#thin);
  }

  verticalLine(x: number, from: number, to: number, color: string): void {
    const start = this.#device(from);
    this.#setFill(color);
    this.#context.fillRect(this.#device(x) - this.#thin, start, this.#thin, this.#device(to) - start);
  }

  /** The right border of a cell and the left border of its neighbour are drawn on the same pixels. */
  strokeBorders(rect: Rect, borders: Borders): void {
    const context = this.#context;
    const [x, y, width, height] = this.#box(rect);
    const edges = { top: y, right: x + width, bottom: y + height, left: x };
    for (const side of SIDES) {
      const [style, color] = borders[side] ?? [];
      if (!style) continue;
      const lineWidth = Math.max(this.#thin, this.#device(BORDER_WIDTHS[style] ?? 0));
      const before = Math.ceil((lineWidth + this.#thin) / 2);
      const middle = edges[side] - before + lineWidth / 2;
      context.strokeStyle = color || "#000000";
      context.lineWidth = lineWidth;
      context.setLineDash(BORDER_DASHES[style]?.map((length) => Math.max(1, this.#device(length))) ?? []);
      context.beginPath();
      if (side === "top" || side === "bottom") {
        context.moveTo(x - before, middle);
        context.lineTo(edges.right - before + lineWidth, middle);
      } else {
        context.moveTo(middle, y - before);
        context.lineTo(middle, edges.bottom - before + lineWidth);
      }
      context.stroke();
    }
  }

  /** Draws the letter or number of a header, centred on a point. */
  label(text: string, x: number, y: number, font: string, color: string): void {
    this.#setFont(font);
    this.#setFill(color);
    this.#setAlign("center");
    this.#context.fillText(text, this.#device(x), this.#device(y));
  }

  text(text: string, rect: Rect, look: TextLook): void {
    const { size, align, valign, padding } = look;
    const lineHeight = size + 2;
    const limit = this.#device(rect.width - 2 * padding - 2);
    // The lines beyond the cell's height are not needed, except if the text stands at the bottom: its last lines are
    // then the visible ones.
    const most = valign === "bottom" ? Number.POSITIVE_INFINITY : Math.ceil(rect.height / lineHeight) + 1;
    const measure = this.#measureIn(look.font);
    const lines = layOutLines(text, limit, look.wrap, most, measure);
    const blockHeight = (lines.length - 1) * lineHeight + size;
    const spare = rect.height - blockHeight;
    // Several lines that are too tall for the cell begin at its top, so that the first one is whole. A single line
    // stays in the middle.
    const fromTop = valign === "top" || (valign === "middle" && spare < 0 && lines.length > 1);
    const gap = valign === "bottom" ? spare - VERTICAL_TEXT_PADDING : spare / 2;
    const top = rect.top + (fromTop ? VERTICAL_TEXT_PADDING : gap);
    const share = align === "right" ? 1 : align === "center" ? 0.5 : 0;
    const anchor = this.#device(rect.left + padding + (rect.width - 2 * padding) * share);

    const paint = () => {
      const context = this.#context;
      this.#setFont(look.font);
      this.#setFill(look.color);
      this.#setAlign(align);
      lines.forEach((line, place) => {
        const middle = top + place * lineHeight + size / 2;
        const isInside = middle - size / 2 >= rect.top && middle + size / 2 <= rect.top + rect.height;
        // Skip a line that the cell's edge would cut off. Only the first line, or the last of a text at the bottom, is
        // always drawn, so that a low cell does not look empty.
        if (!isInside && place !== (valign === "bottom" ? lines.length - 1 : 0)) return;
        context.fillText(line, anchor, this.#device(middle));
        if (!look.strike && !look.underline) return;
        const width = Math.round(measure(line));
        const start = anchor - Math.round(width * share);
        if (look.strike) context.fillRect(start, this.#device(middle), width, this.#thin);
        if (look.underline) context.fillRect(start, this.#device(middle + size / 2), width, this.#thin);
      });
    };
    // Clipping takes longer than drawing the text, so it is done only if the text may reach beyond its cell.
    const mayOverflow =
      spare < 2 * VERTICAL_TEXT_PADDING || lines.length > 1 || look.wrap || limit < size * this.#ratio;
    if (mayOverflow) this.clipped(rect, paint);
    else paint();
  }

  /** The filter's button, in the lower right corner: a triangle, or a funnel where the column is filtered or sorted. */
  dropdown({ left, top, width, height }: Rect, color: string, isUsed: boolean): void {
    const [x, y] = [left + width - 15, top + height - Math.min(15, height / 2 + 3)];
    this.#triangle(color, [x, y], [x + 8, y], [x + 4, y + 6]);
    if (isUsed) this.fillRect({ left: x + 3, top: y + 3, width: 2, height: 7 }, color);
  }

  /** The mark of a failed validation or a locked cell, in the upper right corner. */
  corner({ left, top, width }: Rect, size: number, color: string): void {
    const right = left + width - 1;
    this.#triangle(color, [right - size, top], [right, top], [right, top + size]);
  }

  #triangle(color: string, ...points: [x: number, y: number][]): void {
    this.#setFill(color);
    this.#context.beginPath();
    for (const [x, y] of points) this.#context.lineTo(this.#device(x), this.#device(y));
    this.#context.fill();
  }

  #measureIn(font: string): Measure {
    const widths = this.#widths.get(font) ?? new Map<string, number>();
    this.#widths.set(font, widths);
    return (text) => {
      let width = widths.get(text);
      if (width === undefined) {
        this.#setFont(font);
        width = this.#context.measureText(text).width;
        widths.set(text, width);
        this.#widthCount++;
      }
      return width;
    };
  }

  #device(value: number): number {
    return toDevice(value, this.#ratio);
  }

  #box({ left, top, width, height }: Rect): [x: number, y: number, width: number, height: number] {
    const [x, y] = [this.#device(left), this.#device(top)];
    return [x, y, this.#device(left + width) - x, this.#device(top + height) - y];
  }

  #setFont(font: string): void {
    if (font !== this.#font) this.#context.font = font;
    this.#font = font;
  }

  #setFill(color: string): void {
    if (color !== this.#fill) this.#context.fillStyle = color;
    this.#fill = color;
  }

  #setAlign(align: Align): void {
    if (align !== this.#align) this.#context.textAlign = align;
    this.#align = align;
  }

  #forgetState(): void {
    this.#align = "";
    this.#font = "";
    this.#fill = "";
  }
}
