// Scrolls, edits and sorts a large sheet, in the program's grid and in the simplest way. `bench/grid.bench.ts` compares
// the two.
/// <reference path="../../frontend/styles.d.ts" />
import "../../frontend/styles/main.css";
import { sortFilterChange } from "../../frontend/grid/model/filtering.ts";
import { Spreadsheet } from "../../frontend/grid/Spreadsheet.ts";
import type { GridSheetData, RowTable } from "../../frontend/grid/sheetRecord.ts";

const [ROWS, COLUMNS] = [100_000, 12];
const VIEW = { width: 1200, height: 750 };
const FRAMES = 100;
const PRODUCTS = ["扳手", "Pliers", "螺栓", "Hinge", "卷尺", "Valve"];

let seed = 1;
function below(limit: number): number {
  seed = (seed * 48_271) % 2_147_483_647;
  return seed % limit;
}

/** A sheet with a filter that keeps three of four rows, sorted by name, with merged cells in every twentieth row. */
function sheetOf(count: number): GridSheetData {
  const rows: RowTable = { len: count };
  const merges: string[] = [];
  for (let ri = 0; ri < count; ri++) {
    const texts = Array.from({ length: COLUMNS }, () => (10 + below(9000) / 100).toFixed(2));
    texts[0] = `${PRODUCTS[below(PRODUCTS.length)]} ${1000 + below(9000)}`;
    texts[1] = ["EXW", "FOB", "CIF", "DDP"][ri % 4] as string;
    rows[ri] = { cells: { ...texts.map((text) => ({ text })) } };
    if (ri % 20 === 1) merges.push(`D${ri + 1}:E${ri + 1}`);
  }
  const filters = [{ ci: 1, operator: "in", value: ["EXW", "FOB", "CIF"] }] as const;
  return { rows, merges, autofilter: { ref: `A1:L${count}`, filters, sort: { ci: 0, order: "asc" } } };
}

// Animation frames are run at once by `runFrame`, so that the wait for the screen isn't measured.
const waiting = new Map<number, FrameRequestCallback>();
let lastRequest = 0;
window.requestAnimationFrame = (run) => {
  waiting.set(++lastRequest, run);
  return lastRequest;
};
window.cancelAnimationFrame = (request) => waiting.delete(request);
function runFrame(): void {
  for (const [request, run] of [...waiting]) if (waiting.delete(request)) run(performance.now());
}

function mount(record: GridSheetData) {
  const host = document.body.appendChild(document.createElement("div"));
  host.className = "tavo-spreadsheet";
  host.style.cssText = "position: fixed; inset: 0";
  const view = { width: () => VIEW.width, height: () => VIEW.height };
  const grid = new Spreadsheet(host, { view }).loadData(record);
  const canvas = host.querySelector("canvas") as HTMLCanvasElement;
  return { grid, host, context: canvas.getContext("2d") as CanvasRenderingContext2D };
}

const record = sheetOf(ROWS);
const sheets = { large: mount(record), small: mount(sheetOf(100)) };
const bare = document.body.appendChild(document.createElement("canvas"));
Object.assign(bare, { width: sheets.large.context.canvas.width, height: sheets.large.context.canvas.height });

/** The part that is measured. Whatever it needs was prepared before. */
type Work = () => unknown;

/** How the sheet is scrolled: up and down near its end, or on by a whole view at a time, so that every text is new. */
type Course = "nearEnd" | "paging";
let pagingFrom = 0;

function scroll(size: keyof typeof sheets, course: Course, afterFrame = () => {}): Work {
  const { grid, host, context } = sheets[size];
  const overlay = host.querySelector(".tavo-grid-overlay") as HTMLElement;
  grid.data.viewport.scrollTo({
    y: course === "paging" ? pagingFrom : grid.data.layout.rows.maxScroll - 900,
  });
  runFrame();
  return () => {
    for (let frame = 0; frame < FRAMES; frame++) {
      const deltaY = course === "paging" ? VIEW.height : frame % 40 < 20 ? 40 : -40;
      overlay.dispatchEvent(new WheelEvent("wheel", { deltaY, bubbles: true, cancelable: true }));
      runFrame();
      context.getImageData(0, 0, 1, 1);
      afterFrame();
    }
  };
}

interface Drawn {
  texts: [text: string, x: number, y: number][];
  lines: [x: number, y: number, width: number, height: number][];
}

/** Records the texts and lines that the grid draws in each frame, so that a bare canvas can draw the same. */
function recordFrames(course: Course): Drawn[] {
  const { context } = sheets.large;
  const frames: Drawn[] = [{ texts: [], lines: [] }];
  context.fillText = (text, x, y) => frames.at(-1)?.texts.push([text, x, y]);
  context.fillRect = (...box) => Math.min(box[2], box[3]) === 1 && frames.at(-1)?.lines.push(box);
  scroll("large", course, () => frames.push({ texts: [], lines: [] }))();
  for (const name of ["fillText", "fillRect"]) Reflect.deleteProperty(context, name);
  if (frames.slice(0, FRAMES).some(({ texts }) => texts.length < 250))
    throw new Error("A frame was not painted");
  return frames.slice(0, FRAMES);
}

function bareFrames(course: Course): Work {
  const frames = recordFrames(course);
  const context = bare.getContext("2d") as CanvasRenderingContext2D;
  context.font = '14.7px "Arial", sans-serif';
  return () => {
    for (const { texts, lines } of frames) {
      context.clearRect(0, 0, bare.width, bare.height);
      context.beginPath();
      for (const [x, y, width, height] of lines) {
        context.moveTo(x + 0.5, y + 0.5);
        context.lineTo(x + width - 0.5, y + height - 0.5);
      }
      context.stroke();
      for (const [text, x, y] of texts) context.fillText(text, x, y);
      context.getImageData(0, 0, 1, 1);
    }
  };
}

function boldAndUndo(): Work {
  const { grid, host } = sheets.large;
  const press = (tool: string) => {
    host.querySelector<HTMLElement>(`[data-tool=${tool}]`)?.click();
    runFrame();
    return grid.data.getSelectedCellStyle().font.bold;
  };
  grid.scrollToCell(ROWS - 40, 2);
  runFrame();
  return () => {
    if (!press("bold") || press("undo")) throw new Error("The cell was not made bold and plain again");
  };
}

const unfiltered = mount({ ...record, autofilter: { ref: `A1:L${ROWS}` } }).grid.data;
const names = Array.from({ length: ROWS - 1 }, (_, place) => record.rows[place + 1]?.cells[0]?.text ?? "");

/** Prepares each measurement. A measurement of frames draws 100 of them. */
const works = {
  frames: () => scroll("large", "nearEnd"),
  smallFrames: () => scroll("small", "nearEnd"),
  bareFrames: () => bareFrames("nearEnd"),
  pagedFrames() {
    pagingFrom += FRAMES * VIEW.height;
    return scroll("large", "paging");
  },
  barePagedFrames: () => bareFrames("paging"),
  boldAndUndo,
  clone: () => () => structuredClone(record),
  sort: () => () => sortFilterChange(unfiltered, { ci: 0, order: "asc", values: undefined }),
  plainSort() {
    const { compare } = new Intl.Collator(undefined, { numeric: true, sensitivity: "base" });
    const texts = [...names];
    return () => texts.sort(compare);
  },
} satisfies Record<string, () => Work>;

export type WorkName = keyof typeof works;
let ready: Work;
const gridBench = {
  prepare(name: WorkName): void {
    ready = works[name]();
  },
  run: () => void ready(),
};

export type GridBench = typeof gridBench;
Object.assign(globalThis, { gridBench });
