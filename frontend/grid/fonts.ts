/*
 * Picks fonts by the user's platform and turns a cell's font into CSS. The user agent is searched
 * once, when the module loads, and both the default font and the list on offer depend on that
 * result.
 */
import type { Font } from "./sheetRecord.ts";

export interface FontEntry {
  key: string;
  title: string;
}

const named = (key: string, title = key): FontEntry => ({ key, title });

const COMMON_FONTS = [
  "Arial",
  "Helvetica",
  "Verdana",
  "Tahoma",
  "Calibri",
  "Segoe UI",
  "Times New Roman",
  "Georgia",
  "Courier New",
].map((key) => named(key));

const PLATFORMS = [
  {
    mark: "Mac OS",
    font: "PingFang SC",
    fonts: [
      named("STSong", "华文宋体"),
      named("STHeiti", "华文黑体"),
      named("STKaiti", "华文楷体"),
      named("STFangsong", "华文仿宋"),
      named("STXihei", "华文细黑"),
      named("Menlo"),
    ],
  },
  {
    mark: "Windows",
    font: "Microsoft YaHei",
    fonts: [
      named("SimSun", "宋体"),
      named("SimHei", "黑体"),
      named("KaiTi", "楷体"),
      named("FangSong", "仿宋"),
      named("Consolas"),
    ],
  },
];

/**
 * Undefined on other systems: the default is then Arial, and `baseFonts` has no third group.
 */
const platform = PLATFORMS.find(({ mark }) => navigator.userAgent.includes(mark));

export function getDefaultFontName(): string {
  return platform?.font ?? "Arial";
}

/** The fonts on offer, in groups with a divider between them. */
export const baseFonts: FontEntry[][] = [
  [named(getDefaultFontName())],
  COMMON_FONTS,
  ...(platform ? [platform.fonts] : []),
];

export const fontSizes = [8, 9, 10, 11, 12, 14, 16, 18, 20, 22, 24, 28, 36, 48, 72];

/**
 * A point is 4/3 of a pixel, rounded to a tenth: 11 points give round(146.67) / 10 = 14.7.
 */
export function getFontSizePxByPt(points: number): number {
  return Math.round((points * 40) / 3) / 10;
}

/** The font for the CSS property `font` and for the canvas. A computer that lacks the family uses a plain one. */
export function fontCss({ name, size, bold, italic }: Font, scale = 1): string {
  // The name goes between quotes, where a bare quote or a line break would end it early and make
  // the value invalid.
  const family = name.replace(/["\\]/g, "\\$&").replace(/[\n\r\f]/g, " ");
  const pixels = getFontSizePxByPt(size) * scale;
  return `${italic ? "italic " : ""}${bold ? "bold " : ""}${pixels}px "${family}", sans-serif`;
}
