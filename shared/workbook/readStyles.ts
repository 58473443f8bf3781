import { type ColorResolver, colorResolver } from "./colors.ts";
import { childOf, childrenOf, isOn, type XmlElement } from "./xml.ts";

const SIDES = ["top", "right", "bottom", "left"] as const;

export interface CellFormat {
  fontName?: string;
  /** The size of the font in points. */
  fontSize?: number;
  bold: boolean;
  italic: boolean;
  underline: boolean;
  strike: boolean;
  color?: string;
  fill?: string;
  borders: Partial<Record<(typeof SIDES)[number], { style: string; color?: string }>>;
  horizontal?: string;
  vertical?: string;
  wrap: boolean;
  /** The number format; "General" when there is none. */
  numberFormat: string;
  locked: boolean;
}

/** Number formats that a file names only by their number. Those that differ between countries are the Chinese ones. */
export const BUILT_IN_FORMATS: Record<number, string> = {
  1: "0",
  2: "0.00",
  3: "#,##0",
  4: "#,##0.00",
  5: '"¥"#,##0;"¥"-#,##0',
  6: '"¥"#,##0;[Red]"¥"-#,##0',
  7: '"¥"#,##0.00;"¥"-#,##0.00',
  8: '"¥"#,##0.00;[Red]"¥"-#,##0.00',
  9: "0%",
  10: "0.00%",
  11: "0.00E+00",
  12: "# ?/?",
  13: "# ??/??",
  14: "yyyy/m/d",
  15: "d-mmm-yy",
  16: "d-mmm",
  17: "mmm-yy",
  18: "h:mm AM/PM",
  19: "h:mm:ss AM/PM",
  20: "h:mm",
  21: "h:mm:ss",
  22: "yyyy/m/d h:mm",
  27: 'yyyy"年"m"月"',
  28: 'm"月"d"日"',
  29: 'm"月"d"日"',
  30: "m/d/yy",
  31: 'yyyy"年"m"月"d"日"',
  32: 'h"时"mm"分"',
  33: 'h"时"mm"分"ss"秒"',
  34: 'h"时"mm"分"',
  35: 'h"时"mm"分"ss"秒"',
  36: 'yyyy"年"m"月"',
  37: "#,##0;-#,##0",
  38: "#,##0;[Red]-#,##0",
  39: "#,##0.00;-#,##0.00",
  40: "#,##0.00;[Red]-#,##0.00",
  41: '_ * #,##0_ ;_ * -#,##0_ ;_ * "-"_ ;_ @_ ',
  42: '_ "¥"* #,##0_ ;_ "¥"* -#,##0_ ;_ "¥"* "-"_ ;_ @_ ',
  43: '_ * #,##0.00_ ;_ * -#,##0.00_ ;_ * "-"??_ ;_ @_ ',
  44: '_ "¥"* #,##0.00_ ;_ "¥"* -#,##0.00_ ;_ "¥"* "-"??_ ;_ @_ ',
  45: "mm:ss",
  46: "[h]:mm:ss",
  47: "mm:ss.0",
  48: "##0.0E+0",
  49: "@",
  50: 'yyyy"年"m"月"',
  51: 'm"月"d"日"',
  52: 'yyyy"年"m"月"',
  53: 'm"月"d"日"',
  54: 'm"月"d"日"',
  55: 'h"时"mm"分"',
  56: 'h"时"mm"分"ss"秒"',
  57: 'yyyy"年"m"月"',
  58: 'm"月"d"日"',
};

/**
 * Excel allows no longer number formats. A longer one is cut off, since code that reads it may need time for each
 * character.
 */
const LONGEST_PATTERN = 255;

/** The workbook's cell formats, in the order of the numbers by which cells name them. */
export function readStyles(styles: XmlElement, theme: XmlElement | undefined): CellFormat[] {
  const colorOf = colorResolver(styles, theme);
  const listed = (name: string) => childOf(styles, name)?.children ?? [];
  const fonts = listed("fonts").map((font) => readFont(font, colorOf));
  const fills = listed("fills").map((fill) => readFill(fill, colorOf));
  const borders = listed("borders").map((border) => readBorders(border, colorOf));
  const patterns = new Map(
    listed("numFmts").map(({ attributes }) => [
      Number(attributes.numFmtId),
      attributes.formatCode?.slice(0, LONGEST_PATTERN),
    ]),
  );
  return childrenOf(childOf(styles, "cellXfs"), "xf").map((xf) => {
    const { numFmtId = "0", fontId = "0", fillId = "0", borderId = "0" } = xf.attributes;
    const { horizontal, vertical, wrapText } = childOf(xf, "alignment")?.attributes ?? {};
    return {
      bold: false,
      italic: false,
      underline: false,
      strike: false,
      ...fonts[Number(fontId)],
      fill: fills[Number(fillId)],
      borders: borders[Number(borderId)] ?? {},
      horizontal,
      vertical,
      wrap: isOn(wrapText),
      numberFormat: patterns.get(Number(numFmtId)) ?? BUILT_IN_FORMATS[Number(numFmtId)] ?? "General",
      locked: isOn(childOf(xf, "protection")?.attributes.locked ?? "1"),
    };
  });
}

function readFont(font: XmlElement, colorOf: ColorResolver) {
  const value = (name: string) => childOf(font, name)?.attributes.val;
  const isSet = (name: string) => childOf(font, name) !== undefined && isOn(value(name) ?? "1");
  return {
    fontName: value("name"),
    fontSize: Number(value("sz")) || undefined,
    bold: isSet("b"),
    italic: isSet("i"),
    underline: isSet("u") && value("u") !== "none",
    strike: isSet("strike"),
    color: colorOf(childOf(font, "color")),
  };
}

/**
 * The cell's background colour. A pattern has two colours: that of its dots comes first, and the one behind them counts
 * only in its absence.
 */
function readFill(fill: XmlElement, colorOf: ColorResolver): string | undefined {
  const pattern = childOf(fill, "patternFill");
  if (!pattern || (pattern.attributes.patternType ?? "none") === "none") return undefined;
  return colorOf(childOf(pattern, "fgColor")) ?? colorOf(childOf(pattern, "bgColor"));
}

function readBorders(border: XmlElement, colorOf: ColorResolver): CellFormat["borders"] {
  const borders: CellFormat["borders"] = {};
  for (const side of SIDES) {
    const line = childOf(border, side);
    const style = line?.attributes.style;
    if (style && style !== "none") borders[side] = { style, color: colorOf(childOf(line, "color")) };
  }
  return borders;
}

/**
 * Whether a number in this format is shown as a day or a time. Letters in quotes or brackets don't count: they are
 * plain text.
 */
export function isDatePattern(pattern: string): boolean {
  return /[ymdhs]/i.test(pattern.replace(/"[^"]*"|\\.|\[(?![hms]+\])[^\]]*\]/gi, ""));
}

/** Whether cells of this format hold numbers. */
export function isNumberPattern(pattern = "General"): boolean {
  return /[0#?]/.test(pattern) && !isDatePattern(pattern);
}
