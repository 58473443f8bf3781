import { extensionOf } from "../../../shared/fileNames.ts";
import { useBrowserPanelStore } from "../../browser/browserPanelStore.ts";
import { Spreadsheet } from "../../grid/Spreadsheet.ts";
import type { GridLoadResult, GridSheetData } from "../../grid/sheetRecord.ts";
import { openDocumentLink } from "../../shell/desktopBridge/documentLinks.ts";
import { shownFileOf } from "../panel/shownFileOf.ts";
import { type FileVersion, isSameVersion } from "../preview/fileVersion.ts";
import { SpreadsheetWorker } from "./aside/SpreadsheetWorker.ts";
import { DEFAULT_ROW_HEIGHT_PX } from "./convert/gridSizes.ts";
import { setSpreadsheetLocale } from "./spreadsheetLanguage.ts";

const MIN_VIEW_ROWS = 40;
const MIN_VIEW_COLS = 24;

/** Grids that no view shows at the moment, by file. */
const waiting = new Map<string, OpenGrid>();

/**
 * A spreadsheet file in its grid. It outlives its view for as long as a tab has the file: how the user has filtered and
 * laid out the rows is still there when he comes back.
 */
export class OpenGrid {
  readonly #filePath: string;
  readonly #version: FileVersion;
  readonly #size: Pick<GridLoadResult, "maxLength" | "maxCols">;
  readonly #element = document.createElement("div");
  #sheets: GridSheetData[];
  #shown: { grid: Spreadsheet; locale: string } | undefined;
  #stopWaiting = () => {};
  /** Called when the user presses the grid's own search button. */
  onFind = () => {};

  private constructor(filePath: string, version: FileVersion, { sheets, ...size }: GridLoadResult) {
    this.#filePath = filePath;
    this.#version = version;
    this.#sheets = sheets;
    this.#size = size;
    this.#element.className = "tavo-spreadsheet size-full overflow-hidden";
  }

  static async load(filePath: string, version: FileVersion, bytes: Uint8Array): Promise<OpenGrid> {
    const worker = new SpreadsheetWorker();
    const loading = worker.call("loadSheets", { bytes, extension: extensionOf(filePath) });
    const { tables, ...loaded } = await loading.finally(() => worker.end());
    for (const [at, { rows }] of loaded.sheets.entries()) Object.assign(rows, tables[at]);
    return new OpenGrid(filePath, version, loaded);
  }

  /** The grid that is still there from the last time the file was shown, unless the file has changed since. */
  static left(filePath: string, version: FileVersion): OpenGrid | undefined {
    const left = waiting.get(filePath);
    if (!left || isSameVersion(left.#version, version)) return left;
    left.#end();
    return undefined;
  }

  show(host: HTMLElement, locale: string): Spreadsheet {
    this.#stopWaiting();
    host.append(this.#element);
    if (this.#shown?.locale === locale) return this.#shown.grid.resize();
    // The grid takes its texts when it is made, so another language needs a new grid.
    setSpreadsheetLocale(locale);
    this.#sheets = this.#shown?.grid.getData() ?? this.#sheets;
    this.#shown?.grid.destroy();
    const element = this.#element;
    const { maxLength = 0, maxCols } = this.#size;
    const grid = new Spreadsheet(element, {
      mode: "read",
      row: { len: Math.max(maxLength, MIN_VIEW_ROWS), height: DEFAULT_ROW_HEIGHT_PX },
      col: { len: Math.max(maxCols, MIN_VIEW_COLS) },
      view: { width: () => element.clientWidth, height: () => element.clientHeight },
    }).loadData(this.#sheets);
    grid
      .onOpenLink((link) => grid.followHyperlink(link))
      .on("open-external-link", openDocumentLink)
      .on("find", () => this.onFind());
    this.#shown = { grid, locale };
    return grid;
  }

  leave(): void {
    this.#stopWaiting();
    this.#element.remove();
    waiting.set(this.#filePath, this);
    const endWithoutTab = () => !hasTab(this.#filePath) && this.#end();
    const unsubscribe = useBrowserPanelStore.subscribe(endWithoutTab);
    this.#stopWaiting = () => {
      unsubscribe();
      waiting.delete(this.#filePath);
    };
    endWithoutTab();
  }

  #end(): void {
    this.#stopWaiting();
    this.#shown?.grid.destroy();
  }
}

/** Whether any conversation has a tab that shows the file. */
function hasTab(filePath: string): boolean {
  const { snapshot, snapshotsBySession } = useBrowserPanelStore.getState();
  return [snapshot, ...Object.values(snapshotsBySession)].some(({ workbenchTabs }) =>
    workbenchTabs.some((tab) => shownFileOf(tab) === filePath),
  );
}
