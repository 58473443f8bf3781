/*
 * Drives a grid in the real window of a started host program, for Vitest tests. Constructing the
 * class registers the hooks that start the host, open its page and evaluate a freshly built bundle
 * there as the global gridPage, so it belongs at the top level of a test file. A test calls mount
 * first, which replaces the grid of the test before. After that, input goes in as mouse, key and
 * protocol events, and results are read by callbacks that run in the page against gridPage.
 * References such as "B3" become window coordinates in pointOf, on which the mouse methods rest.
 */
import { join } from "node:path";
import type { CDPSession, Locator, Page } from "playwright-core";
import { build, type Rolldown } from "vite";
import { afterAll, afterEach, beforeAll, expect } from "vitest";
import { CellRange } from "../../../frontend/grid/cells/CellRange.ts";
import type { Point } from "../../../frontend/grid/layout/SheetLayout.ts";
import type { GridSheetData } from "../../../frontend/grid/sheetRecord.ts";
import { TestHost } from "../../support/TestHost.ts";
import type * as mounted from "./mountGrid.ts";

/**
 * Only a type for callbacks that run in the page. The value is made there by the bundle, whose
 * library name must be the same; the test process itself has no gridPage.
 */
declare global {
  const gridPage: typeof mounted;
}

/** The toolbar and the formula bar. */
export const CANVAS_TOP = 77;

/** The program's own window, under its content policy, with a grid in it. One serves all tests of a file. */
export class GridWindow {
  /**
   * Set in beforeAll, so neither this nor the session can be read while tests are still being
   * declared.
   */
  page!: Page;
  session!: CDPSession;
  #errors: string[] = [];

  constructor() {
    let host: TestHost;
    beforeAll(async () => {
      host = await TestHost.start({ window: "headless" });
      this.page = await host.page();
      this.page.on("pageerror", (error) => this.#errors.push(String(error.stack)));
      this.session = await this.page.context().newCDPSession(this.page);
      // Makes the page behave as focused even if the window is not the active one; the browser's
      // clipboard calls refuse a document without focus.
      await this.session.send("Emulation.setFocusEmulationEnabled", { enabled: true });
      await this.page.waitForSelector("#tavo-boot", { state: "detached" });
      await this.#loadGrid();
    });
    // Taking the errors out while comparing them lets an error fail its own test without failing
    // the next one too.
    afterEach(() => expect(this.#errors.splice(0)).toEqual([]));
    afterAll(() => host?.dispose());
  }

  /** It needs nothing of the program's pages but their styles, so they are not built anew for it. */
  async #loadGrid(): Promise<void> {
    const entry = join(import.meta.dirname, "mountGrid.ts");
    // The "iife" format puts the exports of the entry into one global variable with this name.
    const lib = { entry, formats: ["iife" as const], name: "gridPage", cssFileName: "grid" };
    // Nothing is written to disk: the output comes back in memory, as an array because this is a
    // library build, with one element for the single format.
    const bundles = await build({
      configFile: false,
      logLevel: "warn",
      build: { target: "chrome120", write: false, lib },
    });
    for (const part of (bundles as Rolldown.RolldownOutput[])[0]?.output ?? []) {
      // Styles go in as an element, while code is evaluated over the debugging protocol and so
      // needs no script element that the content policy would have to admit.
      if (part.type === "asset") await this.page.addStyleTag({ content: String(part.source) });
      else await this.session.send("Runtime.evaluate", { expression: part.code });
    }
  }

  async mount(
    sheets: GridSheetData | GridSheetData[],
    options: mounted.Mounting = {},
    { width = 1200, height = 760, ratio = 1, dark = false } = {},
  ): Promise<void> {
    const screen = { width, height, deviceScaleFactor: ratio, mobile: false };
    await this.session.send("Emulation.setDeviceMetricsOverride", screen);
    // The new metrics reach the page with a delay, and the grid takes its size from its host
    // element when it is made. Mounting earlier could lay it out for the previous window.
    await this.page.waitForFunction(([w, r]) => innerWidth === w && devicePixelRatio === r, [width, ratio]);
    await this.page.evaluate(
      ([json, options, dark]) => {
        // Toggled with an explicit value at each mount, so a dark theme left by an earlier test is
        // taken off again.
        document.documentElement.classList.toggle("dark", dark);
        gridPage.mount(JSON.parse(json), options);
      },
      [JSON.stringify([sheets].flat()), options, dark] as const,
    );
  }

  /** Until what has changed is drawn. */
  async frame(): Promise<void> {
    // The callback of a frame runs before that frame is painted, so only the second callback tells
    // that the first frame is done.
    await this.page.evaluate(
      () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))),
    );
  }

  /** A point of the window in a cell, given as shares of its sides. "B" is a column's header and "3" a row's. */
  async pointOf(ref: string, across = 0.4, down = 0.5): Promise<Point> {
    // Digits alone mean a row and capitals alone a column; the missing half is then filled in to
    // make a cell that can be parsed. "3" becomes "A3", "B" becomes "B1", and "B3" stays as it is.
    const header = /^\d+$/.test(ref) ? "row" : /^[A-Z]+$/.test(ref) ? "column" : undefined;
    const { firstRow, firstCol } = CellRange.parse(
      { row: `A${ref}`, column: `${ref}1`, cell: ref }[header ?? "cell"],
    ) as CellRange;
    const { left, top, width, height } = await this.page.evaluate(
      ([ri, ci, header]) => {
        const { rows, cols } = gridPage.grid.data.layout;
        return {
          left: header === "row" ? 0 : cols.place(cols.axis.offset(ci)),
          width: header === "row" ? cols.header : cols.axis.size(ci),
          top: header === "column" ? 0 : rows.place(rows.axis.offset(ri)),
          height: header === "column" ? rows.header : rows.axis.size(ri),
        };
      },
      [firstRow, firstCol, header] as const,
    );
    // The shares may lie outside 0 to 1: a down of -0.2 gives a point above the cell, by a fifth
    // of its height. Only y needs an offset, since the canvas starts at the left edge of the
    // window.
    return { x: Math.floor(left + width * across), y: Math.floor(CANVAS_TOP + top + height * down) };
  }

  async click(ref: string, options?: Parameters<Page["mouse"]["click"]>[2]): Promise<void> {
    const { x, y } = await this.pointOf(ref);
    await this.page.mouse.click(x, y, options);
  }

  async drag(from: string | Point | Locator, to: string | Point): Promise<void> {
    const { mouse } = this.page;
    await this.frame();
    // A point is taken as window coordinates, and a locator stands for the middle of its element.
    const start =
      typeof from === "string" ? await this.pointOf(from) : "x" in from ? from : await middleOf(from);
    const end = typeof to === "string" ? await this.pointOf(to) : to;
    await mouse.move(start.x, start.y);
    await mouse.down();
    await mouse.move(end.x, end.y, { steps: 3 });
    await mouse.up();
  }

  /** Turns the wheel over the cells and waits until the grid has had the event. */
  async wheel(dx: number, dy: number, withControl = false): Promise<void> {
    // The promise is wrapped in an object because evaluateHandle would wait for a bare one, before
    // the wheel is even turned. The listener captures at the window and so runs ahead of the
    // grid's own; the timeout puts the end off until those have run as well.
    const turned = await this.page.evaluateHandle(() => ({
      done: new Promise((done) =>
        addEventListener("wheel", () => setTimeout(done), { once: true, capture: true }),
      ),
    }));
    const wheel = {
      type: "mouseWheel",
      x: 300,
      y: 400,
      deltaX: dx,
      deltaY: dy,
      modifiers: withControl ? 2 : 0,
    } as const;
    await this.session.send("Input.dispatchMouseEvent", wheel);
    await turned.evaluate(({ done }) => done);
  }

  async press(...keys: string[]): Promise<void> {
    for (const key of keys) await this.page.keyboard.press(key);
  }

  /** Types as a Chinese input method does: letters that compose, then the chosen characters. */
  async compose(letters: string, chosen: string): Promise<void> {
    await this.session.send("Input.imeSetComposition", {
      text: letters,
      selectionStart: letters.length,
      selectionEnd: letters.length,
    });
    // Inserting text ends the composition, and the chosen characters take the place of the
    // letters.
    await this.session.send("Input.insertText", { text: chosen });
  }

  button(name: string): Locator {
    return this.page.getByRole("button", { name, exact: true });
  }

  part(name: string): Locator {
    return this.page.locator(`.tavo-grid-${name}:visible`);
  }

  async chooseFromContextMenu(ref: string, entry: string): Promise<void> {
    await this.click(ref, { button: "right" });
    // Allows for a shortcut after the title: "Copy" finds "Copy Ctrl+C" but no longer title that
    // begins with "Copy". The entry goes into the pattern unescaped.
    await this.page.getByRole("menuitem", { name: new RegExp(`^${entry}( ?Ctrl.*)?$`) }).click();
  }

  async openFilter(header: string): Promise<void> {
    // The button is hit by its place in the header cell, towards the lower right corner.
    const { x, y } = await this.pointOf(header, 0.9, 0.7);
    await this.page.mouse.click(x, y);
  }

  /** The texts of a range of the shown sheet, as the rows are shown. */
  texts(ref: string): Promise<string[][]> {
    const { firstRow, firstCol, rowCount, colCount } = CellRange.parse(ref) as CellRange;
    return this.page.evaluate(
      ([top, left, rows, cols]) =>
        Array.from({ length: rows }, (_, down) =>
          Array.from({ length: cols }, (_, across) =>
            gridPage.grid.data.getCellTextOrDefault(top + down, left + across),
          ),
        ),
      [firstRow, firstCol, rowCount, colCount] as const,
    );
  }

  async painted(): Promise<string[]> {
    // Reading forces a repaint, so the list is up to date without a call of frame. Row numbers and
    // column letters are in it too.
    return (await this.page.evaluate(() => gridPage.paintedTexts())).map(({ text }) => text);
  }

  selection(): Promise<string> {
    return this.page.evaluate(() => String(gridPage.grid.data.selector.range));
  }

  record(): Promise<GridSheetData> {
    return this.page.evaluate(() => gridPage.grid.data.getData());
  }

  heard(): Promise<unknown[][]> {
    // Empties the list, so the next call gives only what has happened since.
    return this.page.evaluate(() => gridPage.heard.splice(0));
  }

  async setClipboard(forms: Record<string, string>): Promise<void> {
    await this.page.evaluate((forms) => {
      const blobs = Object.entries(forms).map(([type, content]) => [type, new Blob([content], { type })]);
      return navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))]);
    }, forms);
  }

  /** As another program gets it. */
  clipboard(type: "text/plain" | "text/html"): Promise<string> {
    return this.page.evaluate(async (type) => {
      const clipboard = navigator.clipboard as { read(options: object): Promise<ClipboardItem[]> };
      // Without this option the browser hands out HTML that it has sanitized, not the markup as it
      // was written. A form that is absent gives an empty string.
      const [item] = await clipboard.read({ unsanitized: ["text/html"] });
      return item?.types.includes(type) ? (await item.getType(type)).text() : "";
    }, type);
  }
}

export async function middleOf(element: Locator): Promise<Point> {
  await element.waitFor();
  const { x = 0, y = 0, width = 0, height = 0 } = (await element.boundingBox()) ?? {};
  return { x: Math.round(x + width / 2), y: Math.round(y + height / 2) };
}
