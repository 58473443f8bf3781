/*
 * Checks the controls around the cells: their names in five languages, their accessibility in
 * light and dark, the toolbar's overflow, and their use by keys. The first two tests share
 * `visitEverything`, which opens one thing after another and hands control to a callback while it
 * is open. Its cell addresses and menu places fit the sheet from `quotation()`, so that sheet must
 * be mounted first.
 */
import { expect, test } from "vitest";
import { accessibilityFaults } from "../support/accessibility.ts";
import { GridWindow } from "./support/GridWindow.ts";
import { quotation, sheetOf } from "./support/sheets.ts";

const grid = new GridWindow();

/** Opens each menu, popup and dialog in turn, and looks at the screen while it is open. */
async function visitEverything(look: () => Promise<void>, tools: string): Promise<void> {
  const { page } = grid;
  // Entries are chosen by place because their names change with the language. Places count from 0,
  // so 10 is the eleventh entry, and a new entry above it shifts the choice.
  const chooseEntry = async (place: number) => {
    await grid.click("C13", { button: "right" });
    await page.getByRole("menuitem").nth(place).click();
  };
  // Functions, so that nothing opens before its turn. The number of tools is settled here, while
  // everything is still closed.
  const openers = [
    ...(await page.locator(tools).all()).map((tool) => () => tool.click()),
    () => grid.click("3", { button: "right" }),
    () => chooseEntry(10),
    () => chooseEntry(11),
    () => grid.openFilter("B1"),
    () => grid.click("C13", { clickCount: 2 }),
    () => grid.click("B6").then(() => grid.press("=")),
    () => page.getByRole("tab").click({ button: "right" }),
  ];
  for (const open of openers) {
    await open();
    // Exactly one: 0 would mean that the opener did nothing, 2 that the last Escape left something
    // open.
    expect(
      await page.locator(":is(.tavo-grid-popup, .tavo-grid-modal, .tavo-grid-editor):visible").count(),
    ).toBe(1);
    await look();
    await grid.press("Escape");
  }
}

test.each([
  ["en", "Add sheet"],
  ["zh-cn", "新建工作表"],
  ["zh-tw", "新增工作表"],
  ["de", "Blatt hinzufügen"],
  ["nl", "Blad toevoegen"],
] as const)("in %s no control is without a name, and none shows a key", async (language, addSheet) => {
  await grid.mount(quotation(), { language, showEditExternally: true });
  // Finding this name proves that the language took effect; otherwise the checks below could pass
  // on English texts.
  expect(await grid.button(addSheet).count()).toBe(1);
  await visitEverything(async () => {
    // An option is judged by the visibility of its select. An empty `ariaLabel` does not fall back
    // to the text, so it is caught as a missing name.
    const names = await grid.page
      .locator(
        ".tavo-grid-root :is(button, input, select, option, h2, .tavo-grid-entry, .tavo-grid-form-label)",
      )
      .evaluateAll((controls) =>
        controls
          .filter((control) => (control.closest("select") ?? control).checkVisibility())
          .map((control) => control.ariaLabel ?? control.textContent),
      );
    // Catches names of blanks or colons alone, an "undefined" inside a name, and keys such as
    // "toolbar.bold", which start with letters, a dot and a letter.
    expect(names.filter((name) => /^[\s:]*$|undefined|^[a-z]+\.[a-z]/i.test(name))).toEqual([]);
  }, "[aria-haspopup]:visible");
});

test.each([false, true])("axe finds no fault in any menu or dialog (dark: %s)", async (dark) => {
  await grid.mount(quotation(), { language: "zh-cn" }, { dark });
  await visitEverything(
    async () => expect(await accessibilityFaults(grid.page, "#grid-host")).toEqual([]),
    "[data-tool=format], [data-tool=border]",
  );
});

test("what does not fit the toolbar works from its overflow, by keys too, and comes back with the room", async () => {
  const { page } = grid;
  await grid.mount(quotation(), {}, { width: 420 });
  const tools = () =>
    page.locator("[data-tool]:not([data-tool=more])").evaluateAll((all) => all.map((tool) => tool.ariaLabel));
  // Tools that are hidden in the overflow are listed too, so this order can be compared after the
  // window has grown.
  const narrow = await tools();
  expect(await grid.button("Bold").isVisible()).toBe(false);
  await grid.button("More").click();
  await grid.button("Horizontal alignment").click();
  await grid.press("ArrowUp", "Enter");
  expect(await page.evaluate(() => gridPage.grid.cellStyle(0, 0)?.align)).toBe("right");
  // Resizes the page without mounting again, so the grid has to notice the new room by itself.
  await grid.session.send("Emulation.setDeviceMetricsOverride", {
    width: 1400,
    height: 760,
    deviceScaleFactor: 1,
    mobile: false,
  });
  await grid.button("More").waitFor({ state: "hidden" });
  expect([await tools(), await grid.button("Freeze panes").isVisible()]).toEqual([narrow, true]);
});

test("without a mouse the cells' menu and a column's filter open, and Tab leaves the grid at its side", async () => {
  const { page } = grid;
  const sheet = sheetOf([["size"], ["2"], ["1"]], { autofilter: { ref: "A1:A3" } });
  await grid.mount(sheet, { mode: "read" });
  await grid.click("A1");
  await grid.press("Shift+F10");
  await page.getByRole("menu").waitFor();
  await grid.press("ArrowDown", "Enter");
  await expect.poll(() => grid.clipboard("text/plain")).toBe("size");

  await grid.press("Alt+ArrowDown");
  await page.getByRole("dialog").waitFor();
  // Sorts the column upwards by keys alone, which works although the sheet can only be read.
  await grid.press("ArrowDown", "Enter", "ArrowUp", "Enter");
  expect(await grid.texts("A1:A3")).toEqual([["size"], ["1"], ["2"]]);

  const focused = () => page.evaluate(() => document.activeElement?.ariaLabel);
  const cells = await focused();
  // From B1 Shift+Tab goes back to A1 and the focus stays on the cells. Only the next one, with no
  // cell left before A1, moves the focus out.
  await grid.press("ArrowRight", "Shift+Tab");
  expect([await focused(), await grid.selection()]).toEqual([cells, "A1"]);
  await grid.press("Shift+Tab");
  expect(await focused()).toBe("Cell address");
});
