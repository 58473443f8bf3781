// Runs in the page: puts a grid over the application, as the workbench does in its panel.
/// <reference path="../../../frontend/styles.d.ts" />
import type { GridEventName } from "../../../frontend/grid/events.ts";
import { Spreadsheet, type SpreadsheetOptions } from "../../../frontend/grid/Spreadsheet.ts";
import type { GridSheetData } from "../../../frontend/grid/sheetRecord.ts";
import { type GridLanguage, gridTexts } from "../../../frontend/grid/texts/tables.ts";

export interface Mounting extends Omit<SpreadsheetOptions, "view" | "extraTools"> {
  language?: GridLanguage;
  /** Those that are written down in `heard`. */
  events?: GridEventName[];
}

export let grid: Spreadsheet;
export let heard: [name: string, ...args: unknown[]][] = [];

export function mount(
  sheets: GridSheetData[],
  { language = "en", events = [], ...options }: Mounting = {},
): void {
  grid?.destroy();
  document.getElementById("grid-host")?.remove();
  (document.getElementById("root") as HTMLElement).hidden = true;
  const host = document.createElement("main");
  host.id = "grid-host";
  host.className = "tavo-spreadsheet";
  host.style.cssText = "position: fixed; inset: 0";
  document.body.append(host);
  Spreadsheet.locale(language, gridTexts[language]);
  const view = { width: () => host.clientWidth, height: () => host.clientHeight };
  grid = new Spreadsheet(host, { ...options, view }).loadData(sheets);
  heard = [];
  for (const name of events) grid.on(name, (...args) => heard.push([name, ...args]));
}

export interface PaintedText {
  text: string;
  /** The anchor, in CSS pixels of the canvas. */
  x: number;
  y: number;
}

/** Paints a frame and tells which texts the canvas was given. */
export function paintedTexts(): PaintedText[] {
  const texts: PaintedText[] = [];
  const { prototype } = CanvasRenderingContext2D;
  const { fillText } = prototype;
  prototype.fillText = function (text, x, y) {
    texts.push({ text, x: x / devicePixelRatio, y: y / devicePixelRatio });
    fillText.call(this, text, x, y);
  };
  grid.reRender();
  prototype.fillText = fillText;
  return texts;
}

/** The canvas as it stands, as "#rrggbb" for each device pixel of a rectangle. */
export function pixels(x: number, y: number, width: number, height: number): string[] {
  const canvas = document.querySelector(".tavo-grid-table") as HTMLCanvasElement;
  const { data } = (canvas.getContext("2d") as CanvasRenderingContext2D).getImageData(x, y, width, height);
  return Array.from({ length: width * height }, (_, place) => {
    const channels = [...data.slice(place * 4, place * 4 + 3)];
    return `#${channels.map((channel) => channel.toString(16).padStart(2, "0")).join("")}`;
  });
}
