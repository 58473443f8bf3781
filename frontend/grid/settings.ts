import { getDefaultFontName } from "./fonts.ts";
import type { Borders, CellStyle, Font, GridSheetData } from "./sheetRecord.ts";

export const toolbarHeight = 41;
export const formulaBarHeight = 36;
export const tabBarHeight = 41;
export const MIN_ZOOM_SCALE = 0.5;
export const MAX_ZOOM_SCALE = 2;

/** A style with all its fields; only the borders are optional. */
export interface FullStyle extends Required<Omit<CellStyle, "font" | "border">> {
  font: Font;
  border?: Borders;
}

/** A toolbar button that the embedding page adds. It shows the picture at the address `icon`, or the element `el`. */
export interface ExtraTool<Model> {
  tip: string;
  icon?: string;
  el?: HTMLElement;
  onClick(record: GridSheetData, model: Model): void;
}

export interface GridSettings {
  mode: "edit" | "read";
  /** The size of the whole grid with its bars. The functions are called again whenever the grid is laid out. */
  view: { width(): number; height(): number };
  showGrid: boolean;
  showToolbar: boolean;
  showContextmenu: boolean;
  showTabBar: boolean;
  showEditExternally: boolean;
  showFormulas: boolean;
  /** Whether a press on a cell focuses the hidden text field, which input methods need, such as those for Chinese. */
  autoFocus: boolean;
  row: { len: number; height: number };
  col: { len: number; width: number; indexWidth: number; minWidth: number };
  style: FullStyle;
}

type Nested = "view" | "row" | "col";
export type SettingsOptions = Partial<Omit<GridSettings, Nested | "style">> & {
  [Key in Nested]?: Partial<GridSettings[Key]>;
} & { style?: CellStyle };

const defaultSettings: GridSettings = {
  mode: "edit",
  view: {
    width: () => document.documentElement.clientWidth,
    height: () => document.documentElement.clientHeight,
  },
  showGrid: true,
  showToolbar: true,
  showContextmenu: true,
  showTabBar: true,
  showEditExternally: false,
  showFormulas: false,
  autoFocus: true,
  row: { len: 100, height: 25 },
  col: { len: 26, width: 100, indexWidth: 60, minWidth: 60 },
  style: {
    bgcolor: "#ffffff",
    align: "left",
    valign: "middle",
    textwrap: false,
    strike: false,
    underline: false,
    color: "#0a0a0a",
    font: { name: getDefaultFontName(), size: 11, bold: false, italic: false },
    format: "normal",
  },
};

export function completeSettings({ view, row, col, style, ...switches }: SettingsOptions = {}): GridSettings {
  return {
    ...layOver(defaultSettings, switches),
    view: layOver(defaultSettings.view, view),
    row: layOver(defaultSettings.row, row),
    col: layOver(defaultSettings.col, col),
    style: completeStyle(defaultSettings.style, style),
  };
}

export function completeStyle(base: FullStyle, { font, ...rest }: CellStyle = {}): FullStyle {
  const name = font?.name || base.font.name;
  const size = font?.size || base.font.size;
  return { ...layOver(base, rest), font: { ...layOver(base.font, font), name, size } };
}

/** Lays `given` over `base`. Unlike with a spread, a key whose value is undefined or null keeps the value of `base`. */
function layOver<Base extends object>(base: Base, given: Partial<Base> = {}): Base {
  return { ...base, ...Object.fromEntries(Object.entries(given).filter(([, value]) => value != null)) };
}
