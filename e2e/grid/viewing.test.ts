/*
 * Checks in a real window what the grid paints and how it answers to mouse, keys, wheel and touch.
 * The tests share one GridWindow, and each mounts its own sheet, acts on it, and then compares
 * painted texts, canvas pixels, the selection or the sheet record. Mouse positions are in window
 * pixels, painted texts in canvas pixels below CANVAS_TOP, and pixel reads in device pixels, so
 * many expectations convert between them. Most coordinates rest on the sizes a grid has by
 * default: headers 60 wide and 25 high, columns of 100 and rows of 25.
 */
import { expect, test } from "vitest";
import { CANVAS_TOP, GridWindow, middleOf } from "./support/GridWindow.ts";
import { picture, quotation, sheetOf } from "./support/sheets.ts";

const grid = new GridWindow();
/**
 * The ground and the grid lines are the light theme's; the other two must equal the border colour
 * and the heading fill that quotation sets.
 */
const [GROUND, LINE, BORDER, HEADING] = ["#ffffff", "#e1e4e9", "#b91c1c", "#dbeafe"];

/**
 * Takes device pixels of the canvas: callers subtract CANVAS_TOP from a window point and multiply
 * by the ratio.
 */
const pixels = (x: number, y: number, width: number, height: number) =>
  grid.page.evaluate((box) => gridPage.pixels(...box), [x, y, width, height] as const);
const scroll = () =>
  grid.page.evaluate(() => {
    const { rows, cols, zoom } = gridPage.grid.data.layout;
    return { x: cols.scroll, y: rows.scroll, zoom };
  });

test.each([1, 1.5, 2])(
  "at pixel ratio %d and every zoom, lines are crisp and the frame lies on them in all four panes",
  async (ratio) => {
    await grid.mount(quotation(), {}, { ratio });
    for (const zoom of [0.5, 1, 2]) {
      await grid.page.evaluate((zoom) => {
        gridPage.grid.data.viewport.setZoomScale(zoom);
        // Small odd offsets, so the scrolled panes do not start at the edge of a cell.
        gridPage.grid.data.viewport.scrollTo({ x: 7, y: 3 });
      }, zoom);
      // The texts prove that formulas and formats are done before pixels are read: $7,400.00 is
      // the sum of 2820, 2480 and 2100.
      expect(await grid.painted()).toEqual(
        expect.arrayContaining(["1200.00", "$2.35", "2,820.00", "$7,400.00", "FOB Ningbo"]),
      );
      // Through the padding of the bordered cells, where no text is: a blurred line would bring further colours.
      for (const column of ["B", "D"]) {
        // The strip starts in the lowest fifth of row 5 and ends in the middle of row 10, so it
        // crosses the borders of the boxed cells in rows 7 and 9.
        const [from, to] = [await grid.pointOf(`${column}6`, 0.96, -0.2), await grid.pointOf(`${column}10`)];
        const [x, y] = [Math.floor(from.x * ratio), Math.floor((from.y - CANVAS_TOP) * ratio)];
        expect(new Set(await pixels(x, y, 1, Math.floor((to.y - from.y) * ratio)))).toEqual(
          new Set([GROUND, LINE, BORDER]),
        );
      }
      // The sheet is frozen at B2, so these lie in the corner, the upper, the left and the
      // scrolled pane, in this order.
      for (const cell of ["A1", "C1", "A3", "C3"]) {
        await grid.click(cell);
        await grid.frame();
        const {
          x = 0,
          y = 0,
          width = 0,
          height = 0,
        } = (await grid.part("selector-area").boundingBox()) ?? {};
        const [left, top, right, bottom] = [x, y - CANVAS_TOP, x + width, y - CANVAS_TOP + height].map(
          (edge) => Math.round(edge * ratio),
        ) as [number, number, number, number];
        // Lines are a whole number of device pixels thick: 1 at the ratios 1 and 1.5, and 2 at
        // ratio 2.
        const thin = Math.floor(ratio);
        // One line of pixels just inside the upper edge of the frame, and one just inside its left
        // edge. Each has to begin and end with exactly the thickness of a line and hold nothing
        // but the cell's fill between; a frame one pixel off would break the pattern at one end.
        const across = await pixels(left, top + thin, right - left, 1);
        const down = await pixels(left + thin, top, 1, bottom - top);
        for (const line of [across, down]) {
          const inside = cell.endsWith("1") ? HEADING : GROUND;
          const kinds = line.map((color) => (color === inside ? "cell" : "line"));
          const edge = Array(thin).fill("line");
          expect(kinds, `${cell} at zoom ${zoom}`).toEqual([
            ...edge,
            ...Array(line.length - 2 * thin).fill("cell"),
            ...edge,
          ]);
        }
      }
    }
  },
);

test("filtered, sorted, frozen and scrolled far, numbers, texts, pointer and formula bar agree", async () => {
  const lines = Array.from({ length: 3000 }, (_, ri) => [
    `No. ${ri}`,
    ["甲", "乙", "丙"][ri % 3] as string,
    "below",
  ]);
  await grid.mount(
    sheetOf([["name", "kind"], ...lines], {
      images: [picture({ col: 3, row: 1500, width: 80, height: 40 })],
    }),
    { mode: "read" },
  );
  await grid.click("A2");
  await grid.press("Control+a");
  await grid.button("Filter").click();
  await grid.openFilter("B1");
  await grid.page.getByRole("option", { name: "乙" }).click();
  // One of the three kinds has just been unticked.
  expect(await grid.page.getByRole("checkbox").textContent()).toBe("2 / 3");
  await grid.button("OK").click();
  await grid.openFilter("A1");
  // The column has some 2000 different texts left, so this holds only if the list makes elements
  // for a small part of them.
  expect(await grid.page.getByRole("option").count()).toBeLessThan(20);
  await grid.button("Sort Z -> A").click();
  await grid.button("OK").click();
  await grid.click("A2");
  await grid.button("Freeze panes").click();
  // That is 1000 rows of 25 pixels and 10 more, so the first scrolled row is partly covered by the
  // frozen one.
  await grid.wheel(0, 25_010);

  // The filter drops each index with remainder 1. Sorting leaves the remaining row numbers in
  // place and deals the names out to them from the last: row 2 gets "No. 2999". After 1000
  // scrolled rows, the next slot is 1500, hence row number 1502, and it shows "No. 1499".
  const slots = lines.map((_, ri) => ri).filter((ri) => ri % 3 !== 1);
  const expected = new Map(slots.map((slot, rank) => [String(slot + 2), `No. ${slots.at(-1 - rank)}`]));
  const painted = await grid.page.evaluate(() => gridPage.paintedTexts());
  // Row numbers are centred in the header, at 30 of 60 pixels. The "1" belongs to the frozen row.
  const numbers = painted.filter(({ x, text }) => x === 30 && text !== "1");
  expect(numbers.map(({ text }) => text).slice(0, 3)).toEqual(["1502", "1504", "1505"]);
  for (const { text, y } of numbers) {
    // A text in column A starts at 70, after the header and 10 pixels of padding; an equal y makes
    // it the same row.
    expect(painted.find((each) => each.x === 70 && each.y === y)?.text).toBe(expected.get(text));
  }
  const { text: number = "", y = 0 } = numbers[9] ?? {};
  await grid.page.mouse.click(100, CANVAS_TOP + y);
  expect(await grid.page.getByLabel("Cell address").inputValue()).toBe(`A${number}`);
  expect(await grid.page.getByLabel("Cell content").inputValue()).toBe(expected.get(number));

  // The first scrolled row and the picture lie partly under the empty frozen cells C1 and D1.
  expect(new Set(await pixels(261, 26, 80, 22))).toEqual(new Set([GROUND]));
  const isPictureAt = await grid.page.evaluate((y) => {
    const frame = document.querySelector(".tavo-grid-image") as HTMLElement;
    frame.style.pointerEvents = "auto";
    // The picture spans 15 to 55 on the canvas and the frozen row ends at 50, so 44 is covered and
    // 52 is not. Pointer events are switched on because elementFromPoint passes over elements
    // without them.
    return [y + 44, y + 52].map((at) => frame.contains(document.elementFromPoint(380, at)));
  }, CANVAS_TOP);
  expect(isPictureAt).toEqual([false, true]);
});

test("a merge whose first row is filtered out is painted at its visible rows, and moves no other", async () => {
  const lines = [["kind"], ["out", "first"], ["in"], ["in", "second"], ["in"]];
  await grid.mount(
    sheetOf(lines, {
      merges: ["B2:B3", "B4:B5"],
      autofilter: { ref: "A1:A5", filters: [{ ci: 0, operator: "in", value: ["in"] }] },
    }),
  );
  const painted = await grid.page.evaluate(() => gridPage.paintedTexts());
  // Row 2 is hidden, so B2:B3 is centred in row 3 alone, which lies from 50 to 75: y is 62. B4:B5
  // keeps both its rows, from 75 to 125, and is centred at 100.
  expect(painted.filter(({ x }) => x === 170)).toEqual([
    { text: "first", x: 170, y: 62 },
    { text: "second", x: 170, y: 100 },
  ]);
});

test("in read mode nothing changes a text, while selecting, resizing and copying work", async () => {
  const { page } = grid;
  await grid.mount(
    [
      sheetOf([
        ["a", "1"],
        ["b", "2"],
        ["c", "3"],
      ]),
      sheetOf([], { name: "Other" }),
    ],
    { mode: "read" },
  );
  // Compared again before the column is resized, since a width is kept in the record even in read
  // mode.
  const before = await grid.record();
  // Gives the paste keys something to bring in, as both text and a table; with an empty clipboard
  // they would prove nothing.
  await grid.setClipboard({ "text/plain": "pasted", "text/html": "<table><tr><td>pasted</table>" });
  await grid.click("A1", { clickCount: 2 });
  await grid.press("x", "F2", "Delete", "Backspace", "Control+v", "Control+Shift+v");
  // An input method brings text in without ordinary key presses, so it is tried apart from them.
  await grid.compose("ni", "你");
  await grid.press("Enter", "Control+x", "ArrowDown", "Control+v", "Escape");
  await grid.frame();
  await grid.drag(grid.part("selector-corner"), "A6");
  await grid.drag("1", "3");
  expect(await grid.selection()).toBe("A1:Z3");
  await grid.drag("A1", "B2");
  // A right click inside the selection has to leave it as it is: the copy below holds all four
  // cells.
  await grid.click("A1", { button: "right" });
  const offered = await page
    .getByRole("menuitem")
    .and(page.locator(":enabled"))
    .locator(".tavo-grid-entry-title")
    .allTextContents();
  expect(offered).toEqual(["Copy", "Cut"]);
  await page.getByRole("menuitem", { name: "Copy" }).click();
  await expect.poll(() => grid.clipboard("text/plain")).toBe("a\t1\nb\t2");
  await page.getByRole("tab", { name: "Sheet1" }).dblclick();
  // A field for renaming, opened by the double click on the tab, would be a third.
  expect(await page.locator(".tavo-grid-root :is(input, textarea):visible:enabled").count()).toBe(2);
  // The file would not keep them.
  for (const name of ["Functions", "Clear format", "Bold", "Fill color", "Borders", "Merge cells"])
    expect(await grid.button(name).isDisabled()).toBe(true);
  expect(await page.getByRole("button", { name: /Add sheet|Ctrl\+S/ }).count()).toBe(0);
  expect(await grid.record()).toEqual(before);

  const header = await grid.pointOf("A");
  await page.mouse.move(header.x, header.y);
  const edge = await middleOf(grid.part("resizer-hover"));
  await grid.drag(edge, { ...edge, x: edge.x + 40 });
  // Both columns grow from 100 to 140 by the one drag, because the selection A1:B2 covers both.
  expect((await grid.record()).cols).toEqual({ len: 26, 0: { width: 140 }, 1: { width: 140 } });
});

test("hidden rows come back by the handle on the next header, and the address box leads to a cell", async () => {
  const { page } = grid;
  await grid.mount(sheetOf([["a"], ["b"], ["c"], ["d"]]), { mode: "read" });
  await grid.drag("2", "3");
  await grid.chooseFromContextMenu("2", "Hide");
  expect((await grid.painted()).filter((text) => /^[a-d]$/.test(text))).toEqual(["a", "d"]);
  // The handle for hidden rows appears only while the pointer is over the header next to them.
  const header = await grid.pointOf("4", 0.6);
  await page.mouse.move(header.x, header.y);
  await grid.button("Unhide").click();
  expect(await grid.painted()).toEqual(expect.arrayContaining(["b", "c"]));
  // The entries after the first are refused. They come after one that is accepted, so finding Z90
  // again shows that the box was put back.
  for (const [typed, address] of [
    ["z90", "Z90"],
    ["A0", "Z90"],
    ["A1:B2", "Z90"],
    ["A101", "Z90"],
  ] as const) {
    await page.getByLabel("Cell address").fill(typed);
    await grid.press("Enter");
    expect(await page.getByLabel("Cell address").inputValue()).toBe(address);
  }
  expect(await grid.painted()).toEqual(expect.arrayContaining(["Z", "90"]));
});

test("wheel, finger and bar scroll, also while another text area has the focus; only Ctrl and the wheel zoom", async () => {
  const { page, session } = grid;
  await grid.mount(sheetOf([]));
  await page.evaluate(() =>
    document
      .getElementById("grid-host")
      ?.appendChild(document.createElement("textarea"))
      .focus({ preventScroll: true }),
  );
  // The larger of the two distances decides the direction and the other is dropped: this moves
  // down by 100 only, and the next turn right by 120 only.
  await grid.wheel(30, 100);
  await grid.wheel(120, 40);
  expect(await scroll()).toEqual({ x: 120, y: 100, zoom: 1 });
  await expect.poll(() => grid.part("vertical").evaluate((bar) => bar.scrollTop)).toBe(100);
  for (const [type, y] of [
    ["touchStart", 400],
    ["touchMove", 350],
    ["touchEnd", 0],
  ] as const) {
    // The finger moves up by 50, which takes y from 100 to 150. The 0 of the last entry means no
    // touch points, as the protocol wants for an end.
    await session.send("Input.dispatchTouchEvent", { type, touchPoints: y ? [{ x: 300, y }] : [] });
  }
  await expect.poll(scroll).toMatchObject({ y: 150 });
  await grid.wheel(0, -100, true);
  // Offsets grow with the cells. Columns go from 100 to 110, so 120 becomes 132; six rows of 25
  // become six of 28, a whole number of pixels above 27.5, so 150 becomes 168.
  expect(await scroll()).toEqual({ x: 132, y: 168, zoom: 1.1 });

  const bar = await middleOf(grid.part("horizontal"));
  await grid.drag({ ...bar, x: 200 }, { ...bar, x: 1199 });
  // Dragging the bar to its end adds columns to the 26 that were there.
  await expect.poll(async () => (await grid.record()).cols?.len).toBeGreaterThan(26);
  // The double click opens a cell for editing, and while that lasts the wheel must not move the
  // cells.
  await grid.page.mouse.click(300, 300, { clickCount: 2 });
  const held = await scroll();
  await grid.wheel(0, 100);
  expect(await scroll()).toEqual(held);
});

test("the last of 1,200,000 rows is reached with the bar, and the wheel still moves by pixels there", async () => {
  await grid.mount(
    { rows: { len: 1_200_000, 1199999: { cells: { 0: { text: "last" } } } } },
    { mode: "read", row: { height: 30 } },
  );
  await grid.frame();
  const { x } = await middleOf(grid.part("vertical"));
  await grid.page.mouse.move(x, CANVAS_TOP + 40);
  await grid.page.mouse.down();
  await grid.page.mouse.move(x, 755);
  await grid.page.mouse.up();
  await expect.poll(() => grid.painted()).toEqual(expect.arrayContaining(["1200000", "last"]));
  const { y } = await scroll();
  await grid.wheel(0, -3);
  await grid.frame();
  // An exact difference of 3 shows that the wheel does not go through the coarser position of the
  // bar.
  expect((await scroll()).y).toBe(y - 3);
});

test("the worst that a file can hold is shown, and the page goes on answering", async () => {
  // Column B is a chain of 20,000 formulas, each needing the one below, so B1 is 20000. In C each
  // cell names the next one twice, which doubles the work at each of 60 steps unless results are
  // kept. D1 to D60 form a circle, since D60 leads back to D1, and show their formulas. E1 is one
  // very long text, painted cut off.
  const lines = Array.from({ length: 20_001 }, (_, ri) => [
    "",
    ri < 20_000 ? `=B${ri + 2}+1` : "0",
    ri < 60 ? `=C${ri + 2}+C${ri + 2}` : "",
    ri < 60 ? `=D${((ri + 1) % 60) + 1}+D${((ri + 1) % 60) + 1}` : "",
    ri === 0 ? "长".repeat(32_000) : "",
  ]);
  await grid.mount(
    [
      sheetOf(lines),
      sheetOf(
        [
          ["=SUM(A2:XFD1048576)", "=B1+1"],
          ["40", "", "2"],
        ],
        { name: "Sum" },
      ),
    ],
    { mode: "read" },
  );
  // Whole texts are compared, so the three dots of the shortened text do not count as this sign.
  await expect.poll(() => grid.painted()).not.toContain("…");
  expect(await grid.painted()).toEqual(expect.arrayContaining(["20000", "0", "=D2+D2", "长长长长..."]));
  await grid.page.getByRole("tab", { name: "Sum" }).click();
  // 40 + 2, from a range that reaches to the last cell a sheet can have.
  await expect.poll(() => grid.painted()).toContain("42");
});

test("the canvas takes the theme's colours when it is asked to paint again", async () => {
  await grid.mount(sheetOf([["████"]]));
  await grid.page.evaluate(() => {
    // Set past the grid, after it has painted in light colours, so that only the repaint can bring
    // the new ones.
    document.documentElement.classList.add("dark");
    gridPage.grid.reRender();
  });
  // Inside the first block: the fonts of each system put the seams between them elsewhere.
  expect([await pixels(73, 37, 1, 1), await pixels(200, 37, 1, 1)]).toEqual([["#ffffff"], ["#22252d"]]);
});

test("loading, resizing and going to a cell leave the caret in another field", async () => {
  await grid.mount(sheetOf([]));
  await grid.page.evaluate((sheet) => {
    const field = document.body.appendChild(document.createElement("input"));
    field.id = "other";
    field.focus({ preventScroll: true });
    // Mounted from within the page while the field has the focus; two copies give a second sheet
    // to go to.
    gridPage.mount([sheet, sheet]);
    gridPage.grid.resize().scrollToCell(50, 3, 1);
  }, quotation());
  await grid.frame();
  await grid.press("q", "ArrowDown");
  // D51 is row 50 and column 3 counted from 0. Had the grid taken the focus, the arrow key would
  // have moved the selection on and the letter would not be in the field.
  expect([await grid.page.locator("#other").inputValue(), await grid.selection()]).toEqual(["q", "D51"]);
  // The field hangs on the body and not on the grid's host, so the next mount would leave it
  // there.
  await grid.page.locator("#other").evaluate((field) => field.remove());
});

test("after destroy no listener, observer, frame request or element is left", async () => {
  const { page, session } = grid;
  const listeners = async () => {
    const found: string[] = [];
    for (const expression of ["window", "document"]) {
      const { result } = await session.send("Runtime.evaluate", { expression });
      const { listeners } = await session.send("DOMDebugger.getEventListeners", {
        objectId: result.objectId as string,
      });
      found.push(...listeners.map(({ type }) => `${expression} ${type}`));
    }
    return found.sort();
  };
  await grid.mount(sheetOf([]));
  // The test driver adds listeners of its own at its first click.
  await grid.button("Bold").click();
  // The baseline is taken after a grid has come and gone, so what remains is not the grid's and
  // can be compared by equality.
  await page.evaluate(() => gridPage.grid.destroy());
  const before = await listeners();
  const open = await page.evaluateHandle(() => {
    // Holds the observers that have begun to observe and are not yet disconnected. The prototype
    // is changed before the next mount, so that grid's observers are caught.
    const open = new Set<unknown>();
    const { observe, disconnect } = ResizeObserver.prototype;
    ResizeObserver.prototype.observe = function (element) {
      open.add(this);
      observe.call(this, element);
    };
    ResizeObserver.prototype.disconnect = function () {
      open.delete(this);
      disconnect.call(this);
    };
    return open;
  });
  await grid.mount(quotation());
  await grid.click("C3");
  await grid.button("Borders").click();
  // Shows that the grid's listeners are visible to this count at all; otherwise the equality at
  // the end would mean little.
  expect((await listeners()).length).toBeGreaterThan(before.length);
  const tab = await middleOf(page.getByRole("tab"));
  await page.mouse.move(tab.x, tab.y);
  // The button stays down on the tab, so the grid is destroyed in the midst of a press, with a
  // menu having been opened as well.
  await page.mouse.down();
  const framesLeft = await page.evaluate(() => {
    const { requestAnimationFrame: request, cancelAnimationFrame: cancel } = window;
    const waiting = new Set<number>();
    // Keeps the id of each requested frame. A set holds its order, so the last element is the id
    // just added, which is what the caller must get back.
    window.requestAnimationFrame = (run) => [...waiting.add(request(run))].at(-1) as number;
    window.cancelAnimationFrame = (id) => waiting.delete(id) && cancel(id);
    gridPage.grid.addSheet();
    // No frame can run within this one callback, so an id leaves the set only by being cancelled.
    // The count before destroy proves that there was something to cancel.
    const requested = waiting.size;
    gridPage.grid.destroy();
    // A second call must do no harm; mount itself makes one on a grid that a test has already
    // destroyed.
    gridPage.grid.destroy();
    Object.assign(window, { requestAnimationFrame: request, cancelAnimationFrame: cancel });
    return [requested > 0, waiting.size];
  });
  expect([await listeners(), framesLeft, await open.evaluate(({ size }) => size)]).toEqual([
    before,
    [true, 0],
    0,
  ]);
  expect(await page.locator("[class*=tavo-grid]").count()).toBe(0);
  await page.mouse.up();
});
