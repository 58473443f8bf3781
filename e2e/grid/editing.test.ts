/*
 * Drives the editing of a sheet as a user does, from typing and formulas to dialogs, dragging, the
 * toolbar, pictures, sheet tabs and replacing. Input goes in by mouse and keyboard, with a few
 * calls of the grid's own methods, and the outcome is read from cell texts, the saved record, the
 * events heard or the page itself. The tests share one window, and each mounts fresh sheets first.
 * The helpers look up their elements when called, so they keep working after a new mount.
 */
import { expect, test } from "vitest";
import { GridWindow, middleOf } from "./support/GridWindow.ts";
import { picture, quotation, sheetOf } from "./support/sheets.ts";

const grid = new GridWindow();
const editor = () => grid.page.getByLabel("Edit cell");
/**
 * Goes to whatever has the focus, and a "\n" in the text is pressed as Enter, which commits an
 * edit.
 */
const type = (text: string) => grid.page.keyboard.type(text);
/**
 * Reads the list at once without waiting, so the suggestions must be there as soon as the typing
 * is done.
 */
const suggested = () => grid.page.getByRole("option").locator(".tavo-grid-entry-title").allTextContents();

test("typing, an input method, line breaks, Escape and undo", async () => {
  await grid.mount(sheetOf([["old", "kept"]]), { events: ["cell-edited"] });
  await grid.click("A1");
  await grid.compose("banshou", "扳手");
  // The Enter that only ends a composition must not end the edit.
  await grid.session.send("Input.imeSetComposition", { text: "cun", selectionStart: 3, selectionEnd: 3 });
  // Browsers report key code 229 for a key that the input method handles, and this event imitates
  // that.
  await grid.session.send("Input.dispatchKeyEvent", {
    type: "rawKeyDown",
    key: "Enter",
    windowsVirtualKeyCode: 229,
  });
  await grid.session.send("Input.insertText", { text: "8寸" });
  // Alt+Enter breaks the line inside A1, Tab commits and goes on to B1, and "q" starts an edit
  // there that Escape drops below, so "kept" survives.
  await grid.press("Alt+Enter", "x", "Tab", "q");
  expect(await grid.page.getByLabel("Cell content").inputValue()).toBe("q");
  await grid.press("Escape", "ArrowDown");
  await type("-1.5\n");
  expect([await grid.texts("A1:B2"), await grid.selection()]).toEqual([
    [
      ["扳手8寸\nx", "kept"],
      ["", "-1.5"],
    ],
    "B3",
  ]);
  // The first event comes with the composed text, before the rest is typed, and carries row and
  // column counted from 0.
  expect((await grid.heard())[0]).toEqual(["cell-edited", "扳手", 0, 0]);
  // Two undos are enough: the whole edit of A1 is one step, however many inputs it took, and that
  // of B2 is the other.
  await grid.press("Control+z", "Control+z");
  expect([await grid.texts("A1:B1"), await grid.button("Undo").isDisabled()]).toEqual([
    [["old", "kept"]],
    true,
  ]);
});

test("the formula bar commits into the cell that it showed, and Escape commits nothing", async () => {
  await grid.mount([sheetOf([["two\nlines"]]), sheetOf([], { name: "Other" })]);
  const content = grid.page.getByLabel("Cell content");
  await content.click();
  await type("!");
  // Selecting another cell commits the pending text, and it must go to A1, which the bar was
  // showing, not to B1.
  await grid.click("B1");
  await content.fill("dropped");
  await grid.press("Escape", "ArrowRight");
  await content.fill("by the tab");
  // Changing sheets commits as well. The text belongs to C1 of the sheet that is left, and the
  // same holds on the way back for the editor in "Other".
  await grid.page.getByRole("tab", { name: "Other" }).click();
  await grid.click("A1");
  await type("in the editor");
  await grid.page.getByRole("tab", { name: "Sheet1" }).click();
  expect(await grid.texts("A1:C1")).toEqual([["two\nlines!", "", "by the tab"]]);
  expect(await grid.page.evaluate(() => gridPage.grid.cell(0, 0, 1))).toEqual({ text: "in the editor" });
});

test("a suggestion replaces only the name at the caret", async () => {
  await grid.mount(sheetOf([]));
  await grid.click("A1");
  await type("=1+m");
  expect(await suggested()).toEqual(["MAX", "MIN"]);
  // ArrowUp ends on MIN, the last entry. Only the "m" is replaced, "=1+" stays, and the brackets
  // come with the name.
  await grid.press("ArrowUp", "Enter");
  await type("4,SU");
  // The click fails if more than one option matches, so "SU" must leave a single suggestion.
  await grid.page.getByRole("option").click();
  await type("1,2");
  expect(await editor().inputValue()).toBe("=1+MIN(4,SUM(1,2))");
  await grid.press("Enter");
  // Looks for the painted result, as the cell's text is the formula: SUM(1,2) is 3, MIN(4,3) is 3,
  // and 1+3 gives 4.
  expect(await grid.page.evaluate(() => gridPage.paintedTexts().find(({ x }) => x === 70)?.text)).toBe("4");
});

test("references are picked with the mouse, each in place of the last, and Enter goes on from the formula", async () => {
  await grid.mount(sheetOf([["1", "2"], ["3", "4"], ["7"]]));
  await grid.click("A3");
  await grid.button("Functions").click();
  await grid.page.getByRole("menuitem", { name: "Sum" }).click();
  await grid.click("B1");
  // Nothing was typed since B1 was picked, so the range takes its place. After the comma, the next
  // pick adds a second reference.
  await grid.drag("A1", "B2");
  await type(",");
  await grid.click("B2");
  await grid.press("Enter");
  // Enter goes down from A3, where the formula is, and not from B2, which was picked last.
  expect([await grid.texts("A3"), await grid.selection()]).toEqual([[["=SUM(A1:B2,B2)"]], "A4"]);
  await grid.press("ArrowUp", "F2");
  // Opening the formula selects its first reference, so the click on C5 replaces A1:B2 and leaves
  // B2 alone.
  expect(await grid.selection()).toBe("A1:B2");
  await grid.click("C5");
  expect(await editor().inputValue()).toBe("=SUM(C5,B2)");
  await grid.press("Escape");
  expect([await grid.texts("A3"), await grid.selection()]).toEqual([[["=SUM(A1:B2,B2)"]], "A3"]);
});

test("a list offers its values, a date its calendar; links, locked and failing cells are announced", async () => {
  await grid.mount(quotation(), { events: ["open-link", "validation-error", "protected-cell-dblclick"] });
  await grid.click("D13", { clickCount: 2 });
  expect(await suggested()).toEqual(["EXW", "FOB", "CIF"]);
  await grid.press("ArrowDown", "Enter", "Enter");
  await grid.click("C13", { clickCount: 2 });
  await grid.button("Next month").click();
  // The day is picked by its written-out name but stored as 2026-04-07.
  await grid.button("7 April 2026").click();
  expect(await grid.texts("C13:D13")).toEqual([["2026-04-07", "CIF"]]);
  await grid.click("A2", { clickCount: 2 });
  expect(await editor().isVisible()).toBe(false);
  // A drag that begins on the link is no click on it: together with the click below, just one
  // "open-link" is heard.
  await grid.drag("A13", "A14");
  await grid.click("A13");
  await grid.click("B13");
  await type("nor this\n");
  expect(await grid.heard()).toEqual([
    ["protected-cell-dblclick"],
    ["open-link", { link: "https://example.com", tooltip: "Our site" }],
    ["validation-error", "The value does not match its rule"],
  ]);
});

test("the dialogs refuse what is wrong, and save and remove a rule and a link", async () => {
  const { page } = grid;
  // Exact names keep a field from being confused with one whose name merely contains the same
  // words.
  const field = (name: string) => page.getByRole("textbox", { name, exact: true });
  await grid.mount(sheetOf([["5"]]));
  await grid.chooseFromContextMenu("A1", "Data validation");
  await field("Cell range").fill("a1");
  await page.getByLabel("Criteria").selectOption("number");
  await page.getByLabel("Comparison").selectOption("gt");
  // No value to compare with has been filled in yet, so the dialog must stay open and say what is
  // wrong.
  await grid.button("Save").click();
  expect(await page.getByRole("dialog").innerText()).toContain("The value does not match its rule");
  await field("Cell range").fill("A1:A9");
  await field("Value").fill("10");
  await grid.press("Enter");
  await grid.chooseFromContextMenu("A1", "Hyperlink");
  await field("Address").fill(" #Sheet1!C7 ");
  await field("Tooltip").fill("  ");
  await grid.button("Save").click();
  const { validations, hyperlinks } = await grid.record();
  expect(validations).toEqual([
    { refs: ["A1:A9"], mode: "cell", type: "number", operator: "gt", required: false, value: "10" },
  ]);
  // Blanks around the address are trimmed, and a tooltip of blanks alone is not stored. The key is
  // row and column, counted from 0.
  expect(hyperlinks).toEqual({ "0_0": { link: "#Sheet1!C7" } });
  // Connects the event to the grid's own navigation, so that the click on A1 below ends at C7.
  await page.evaluate(() => void gridPage.grid.onOpenLink((link) => gridPage.grid.followHyperlink(link)));
  await grid.click("A1");
  // The rule asks for more than 10 and A1 holds 5, so validation fails.
  expect([await grid.selection(), await page.evaluate(() => gridPage.grid.validate())]).toEqual([
    "C7",
    false,
  ]);
  for (const entry of ["Data validation", "Hyperlink"]) {
    await grid.chooseFromContextMenu("A1", entry);
    await grid.button("Remove").click();
  }
  // Without links the record has no `hyperlinks` at all, while `validations` stays as an empty
  // list.
  expect(await grid.record()).toSatisfy((record) => !record.hyperlinks && record.validations.length === 0);
});

test("the fill handle continues a series, and is refused by merged cells", async () => {
  await grid.mount(
    sheetOf(
      [
        ["PO-1", "2"],
        ["", "4"],
      ],
      { merges: ["D1:D2"] },
    ),
  );
  await grid.drag("A1", "B2");
  // Lets a frame pass so that the corner is drawn at the new selection before it is grabbed.
  await grid.frame();
  await grid.drag(grid.part("selector-corner"), "B4");
  // Each column continues by itself: 2 and 4 go on to 6 and 8, and PO-1 with a gap goes on to PO-2
  // with a gap.
  expect(await grid.texts("A3:B4")).toEqual([
    ["PO-2", "6"],
    ["", "8"],
  ]);
  // The target reaches into the merge D1:D2, and the refusal is complete: even the free cell C1
  // stays empty.
  await grid.drag(grid.part("selector-corner"), "E2");
  expect(await grid.part("notice").innerText()).toMatch(/^Tip\s+Unable to do this for merged cells$/);
  expect(await grid.texts("C1")).toEqual([[""]]);
});

test("headers move the selected rows and columns; a click on one selects it alone", async () => {
  await grid.mount(sheetOf([["a", "=A1"], ["b"], ["c"], ["d"]]));
  await grid.drag("A1", "A2");
  // Dropping on the upper part of row 4 puts rows 1 and 2 before it, so a, b, c, d becomes c, a,
  // b, d.
  await grid.drag("2", await grid.pointOf("4", 0.5, 0.2));
  expect((await grid.texts("A1:A4")).join("")).toBe("cabd");
  await grid.click("3");
  expect(await grid.selection()).toBe("A3:Z3");
  await grid.click("E9");
  await grid.drag("A", await grid.pointOf("C", 0.8));
  // Column A lands behind C. The formula follows its source through both moves: "=A1" turns into
  // "=A2" with the rows and now into "=C2".
  expect([await grid.texts("A2:C2"), await grid.selection()]).toEqual([[["=C2", "", "a"]], "C1:C100"]);
});

test("the toolbar styles the selection and shows its state; the brush carries a format once", async () => {
  const { page } = grid;
  await grid.mount(sheetOf([["a", "b", "c"]]), { events: ["save", "find"] });
  const enabled = () =>
    Promise.all(["Save (Ctrl+S)", "Save As", "Find"].map((name) => grid.button(name).isEnabled()));
  // Save is off while nothing has changed. The click on it near the end works only because the
  // edits have switched it on.
  expect(await enabled()).toEqual([false, false, true]);
  await grid.click("A1");
  await grid.button("Bold").click();
  await grid.button("Fill color").click();
  await grid.button("#fde047").click();
  // The button's name contains the current size, so it has to be found as 14 afterwards.
  await grid.button("Font size: 11").click();
  await page.getByRole("menuitemradio", { name: "14" }).click();
  await grid.button("Borders").click();
  // The line is chosen before the edge, since the edge is drawn with the line in force at that
  // moment.
  await grid.button("Thick line").click();
  await grid.button("Bottom border").click();
  await grid.button("Paint format").click();
  await grid.click("B1");
  expect([
    await grid.button("Bold").getAttribute("aria-pressed"),
    await grid.button("Font size: 14").innerText(),
  ]).toEqual(["true", "14"]);
  // The brush was used up on B1, so C1 must stay without a style.
  await grid.click("C1");
  const style = {
    font: { bold: true, size: 14 },
    bgcolor: "#fde047",
    border: { bottom: ["thick", "#6b7280"] },
  };
  expect(await page.evaluate(() => [0, 1, 2].map((ci) => gridPage.grid.cellStyle(0, ci)))).toEqual([
    style,
    style,
    undefined,
  ]);
  await grid.button("Save (Ctrl+S)").click();
  await grid.button("Find").click();
  expect(await grid.heard()).toEqual([["save"], ["find"]]);
});

test("a picture is moved, resized down to its least size, and put back by undo", async () => {
  const images = [picture({ col: 1, row: 2, width: 100, height: 100 })];
  await grid.mount(sheetOf([["in the active cell"]], { images }));
  const anchor = async () => (await grid.record()).images?.[0]?.anchor;
  // The picture is fitted into its box of 100 by 100 and is shown 50 high. Dragging before that
  // would start from the wrong middle.
  await expect.poll(async () => (await grid.part("image").boundingBox())?.height).toBe(50);
  const middle = await middleOf(grid.part("image"));
  await grid.drag(middle, { ...middle, x: middle.x + 50 });
  // The 50 pixels to the right are half a column. The row changes too, because the anchor now
  // describes the picture as shown, centred in its old box, instead of the box itself.
  expect(await anchor()).toEqual({ col: 1.5, row: 3, width: 100, height: 50 });
  const corner = await middleOf(grid.page.locator("[data-direction=se]"));
  await grid.drag(corner, { x: corner.x + 100, y: corner.y + 50 });
  expect(await anchor()).toEqual({ col: 1.5, row: 3, width: 200, height: 100 });
  await grid.drag(grid.page.locator("[data-direction=w]"), "H5");
  // The left edge is pulled past the right one, which stays at column 3.5, and the width stops at
  // 8 pixels: 3.5 less 0.08 of a column is 3.42.
  expect(await anchor()).toMatchObject({ col: 3.42, width: 8 });
  await grid.press("Delete");
  expect(await grid.texts("A1")).toEqual([["in the active cell"]]);
  await grid.press("Control+z", "Control+z", "Control+z");
  expect(await anchor()).toEqual({ col: 1, row: 2, width: 100, height: 100 });
});

test("sheet tabs are added, renamed, duplicated, moved and deleted", async () => {
  const { page } = grid;
  // Exact, as "Sales" would also match "Sales (2)".
  const tab = (name: string) => page.getByRole("tab", { name, exact: true });
  // Compares the tabs with the grid's data on the way, then gives the names joined by commas and
  // the selected one after the slash.
  const state = async () => {
    const names = await page.getByRole("tab").allTextContents();
    expect(await page.evaluate(() => gridPage.grid.getData().map(({ name }) => name))).toEqual(names);
    return `${names} / ${await page.getByRole("tab", { selected: true }).textContent()}`;
  };
  const choose = async (name: string, entry: string) => {
    await tab(name).click({ button: "right" });
    await page.getByRole("menuitem", { name: entry }).click();
  };
  await grid.mount(sheetOf([["a"]], { name: "Sales" }));
  await grid.button("Add sheet").click();
  await tab("sheet3").dblclick();
  await type(" 库存 \n");
  await choose("Sales", "Rename");
  await type("dropped");
  await grid.press("Escape");
  await choose("Sales", "Duplicate");
  // The new name lost its blanks, the cancelled one left no trace, and the copy stands right
  // behind its source and is selected.
  expect(await state()).toBe("Sales,Sales (2),库存 / Sales (2)");
  await grid.click("A1");
  // Changes the copy alone; the last check finds "a" still in the original.
  await type("b\n");
  // The drop point lies far to the right of the tabs, which moves the sheet to the end without
  // selecting it.
  await grid.drag(tab("Sales"), { x: 900, y: (await middleOf(tab("Sales"))).y });
  expect(await state()).toBe("Sales (2),库存,Sales / Sales (2)");
  await choose("库存", "Delete");
  await choose("Sales (2)", "Delete");
  expect([await state(), await grid.texts("A1")]).toEqual(["Sales / Sales", [["a"]]]);
});

test("tabs that do not fit are scrolled to, or chosen from the list", async () => {
  const sheets = Array.from({ length: 12 }, (_, number) => sheetOf([], { name: `Month ${number + 1}` }));
  await grid.mount(sheets, { mode: "read" }, { width: 420 });
  await grid.button("All sheets").click();
  expect(await grid.button("Scroll left").isDisabled()).toBe(true);
  await grid.page.getByRole("menuitemradio", { name: "Month 12" }).click();
  await expect.poll(() => grid.button("Scroll right").isDisabled()).toBe(true);
  await grid.button("Scroll to first sheet").click();
  await expect.poll(() => grid.button("Scroll left").isDisabled()).toBe(true);
  // Scrolling back moved the tabs only: Month 12, at index 11, is still the active sheet.
  expect(await grid.page.evaluate(() => gridPage.grid.getActiveSheetIndex())).toBe(11);
});

test("a match on another, sorted sheet is shown where it stands; replacing counts cells; columns fit their texts", async () => {
  // Sorting shows "a nut" before "z bolt", so the match stored in the second row has to be found
  // at `ri` 2, where it is seen.
  const sorted = sheetOf([["name"], ["z bolt"], ["a nut"]], {
    name: "Sorted",
    autofilter: { ref: "A1:A3", sort: { ci: 0, order: "asc" } },
  });
  await grid.mount([sheetOf([["bolt, Bolt", "", "w".repeat(200)]]), sorted], { events: ["change"] });
  const found = await grid.page.evaluate(() => {
    const { grid } = gridPage;
    const everywhere = { allSheets: true };
    const first = grid.findFirst("bolt", everywhere);
    // One call further is already on the other sheet, so the two matches within the first cell
    // count as one.
    const next = first && grid.findNext("bolt", first, everywhere);
    return next && grid.gotoMatch(next).getSelection();
  });
  expect([found, await grid.page.getByLabel("Cell content").inputValue()]).toEqual([
    { ri: 2, ci: 0, sheetIndex: 1 },
    "z bolt",
  ]);
  // Two cells change although the word occurs three times, and the whole replacement is heard as
  // one change.
  expect(await grid.page.evaluate(() => gridPage.grid.replaceAll("bolt", "螺栓", { allSheets: true }))).toBe(
    2,
  );
  expect([await grid.page.getByLabel("Cell content").inputValue(), await grid.heard()]).toEqual([
    "z 螺栓",
    [["change"]],
  ]);
  // The empty column B gets 60, and the 200 letters in C are cut off at 720, so a long text cannot
  // widen a column without end.
  const [first] = await grid.page.evaluate(() => gridPage.grid.autoFitColumns(0).getData());
  expect(first).toMatchObject({
    rows: { 0: { cells: { 0: { text: "螺栓, 螺栓" } } } },
    cols: { 1: { width: 60 }, 2: { width: 720 } },
  });
});
