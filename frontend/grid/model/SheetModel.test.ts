/*
 * Runs sheet models through edits and checks what can be read back from them. A test builds a
 * model from cell texts and a partial record, changes it with a model method or a function that
 * takes the model, then compares its texts, its record or its layout. Row and column indexes count
 * from 0 while addresses count from 1, so index 1, 0 is A2. Where a test reads several cells of a
 * row, their texts come joined by "|".
 */
import { describe, expect, test } from "vitest";
import { modelOf, range, seen, select } from "../../../e2e/grid/support/models.ts";
import { quotation } from "../../../e2e/grid/support/sheets.ts";
import { validationError } from "../cells/validator.ts";
import type { Validator } from "../sheetRecord.ts";
import { addValidation, passesValidations } from "./annotations.ts";
import { sortFilterChange } from "./filtering.ts";
import { setSelectedStyle } from "./formatting.ts";
import { SheetModel } from "./SheetModel.ts";
import { findParentSelectionRange, selectRangeByEnd, stepFrom } from "./selection.ts";
import { resizeLines } from "./structure.ts";

describe("the record", () => {
  test("comes back whole, with spans from the merge list alone and at least the grid's extent", () => {
    const record = quotation();
    const given = structuredClone(record);
    // This span has no entry in the merge list, so loading must ignore it. `given` is already a
    // clone here, so the span does not reach the expected record.
    Object.assign(given.rows[0]?.cells[0] ?? {}, { merge: [5, 5] });
    // The output does carry a span for the merge that begins at D12: one row by three columns is
    // written as the extra rows and columns, [0, 2].
    Object.assign(record.rows[11]?.cells[3] ?? {}, { merge: [0, 2] });
    expect(new SheetModel().setData(given).getData()).toEqual({
      ...record,
      rows: { ...record.rows, len: 100 },
      cols: { ...record.cols, len: 26 },
    });
  });

  test("a merge beyond the data makes its first cell and room for itself", () => {
    // A merge of one cell is dropped. The other one ends at row 201 and at AC, the 29th column, so
    // the sheet grows to 201 by 29. Its first cell, at row index 199 and column index 26, is
    // created to hold the span [1, 2].
    const { rows, cols, merges } = modelOf([], { merges: ["A1:A1", "AA200:AC201"] }).getData();
    expect([rows.len, cols?.len, merges, rows[199]]).toEqual([
      201,
      29,
      ["AA200:AC201"],
      { cells: { 26: { merge: [1, 2] } } },
    ]);
  });
});

describe("undo", () => {
  test.each(["abd", ""])("an edit to %j is one step, which brings the old text back", (text) => {
    const model = modelOf([["abc"]]);
    // Texts given as "input" are provisional. The step is recorded when the edit is finished, and
    // it leads back to the text from before the first key.
    for (const typed of ["a", "ab", text]) model.setCellText(0, 0, typed, "input");
    model.setCellText(0, 0, text, "finished");
    model.undo();
    expect([seen(model, "A1"), model.canUndo()]).toEqual([["abc"], false]);
    model.redo();
    expect(seen(model, "A1")).toEqual([text]);
  });

  test("an edit that changes nothing is no step, and a style set during a cancelled edit keeps no typed text", () => {
    const model = modelOf([["abc"]]);
    model.setCellText(0, 0, "x", "input");
    model.setCellText(0, 0, "abc", "finished");
    expect(model.canUndo()).toBe(false);
    model.setCellText(0, 0, "x", "input");
    // The style arrives while "x" is still provisional. Cancelling must then take back the text
    // but keep the style, which is now index 0 of the sheet's style list.
    setSelectedStyle(model, { underline: true });
    expect(seen(model, "A1")).toEqual(["x"]);
    model.cancelInput();
    expect(model.getCell(0, 0)).toEqual({ text: "abc", style: 0 });
  });

  test("keeps 100 steps, and a new step drops the redo steps", () => {
    const model = modelOf([]);
    // Of 105 steps the oldest five are dropped, so undoing all that remain ends at "5", not at the
    // empty cell.
    for (let step = 1; step <= 105; step++) model.setCellText(0, 0, String(step), "finished");
    while (model.canUndo()) model.undo();
    expect(seen(model, "A1")).toEqual(["5"]);
    model.setCellText(0, 0, "new", "finished");
    expect(model.canRedo()).toBe(false);
  });
});

describe("filter and sort", () => {
  // The second column holds each text's original position, which shows where a row came from and
  // how equal texts were ordered.
  const filtered = (texts: string[]) =>
    modelOf([["head"], ...texts.map((text, ri) => [text, String(ri)])], {
      autofilter: { ref: `A1:B${texts.length + 1}` },
    });

  test.each([
    ["asc", ["-1|5", "9|1", "10|0", "a|3", "A|7", "item2|6", "Item10|4", " |2"]],
    ["desc", ["Item10|4", "item2|6", "a|3", "A|7", "10|0", "9|1", "-1|5", " |2"]],
  ] as const)("%s: numbers by value, equal texts as they came, blank ones last", (order, expected) => {
    // "a" and "A" count as equal and keep their order 3, 7 in both directions, so descending is
    // not simply ascending reversed. Digits within a text count as a number, which puts "item2"
    // before "Item10".
    const model = filtered(["10", "9", " ", "a", "Item10", "-1", "item2", "A"]);
    sortFilterChange(model, { ci: 0, order, values: undefined });
    expect(seen(model, "A2:B9")).toEqual(expected);
  });

  test.each([
    ["amounts", ["120,000.00", "n/a", "999.50", "$1,000"], "999.50 $1,000 120,000.00 n/a"],
    ["long numbers", ["310120261234567892", "310120261234567891"], "310120261234567891 310120261234567892"],
    ["results", ["=B2+11", "=B3+5", '="007"'], '=B3+5 ="007" =B2+11'],
  ])("%s are sorted by what they come to", (_, texts, expected) => {
    // The two long numbers differ in a digit that a double cannot hold; compared as doubles they
    // would tie and stay in the wrong order. The formulas come to 11, 6 and 007, hence the order
    // 6, 007, 11.
    const model = filtered(texts);
    sortFilterChange(model, { ci: 0, order: "asc", values: undefined });
    expect(seen(model, `A2:A${texts.length + 1}`).join(" ")).toBe(expected);
  });

  test("a filter on one column leaves the sort by another", () => {
    const model = filtered(["b", "c", "a"]);
    sortFilterChange(model, { ci: 0, order: "desc", values: undefined });
    sortFilterChange(model, { ci: 1, order: undefined, values: ["0", "1"] });
    expect(seen(model, "A2:B4")).toEqual(["c|1", "b|0"]);
  });

  test("an edited row stays in the filter, and so do the others with its old text", () => {
    const model = filtered(["x", "y", "x"]);
    sortFilterChange(model, { ci: 0, order: undefined, values: ["x"] });
    // The filter lists the text "x", which the edited row no longer has. The row must still be
    // shown after saving and loading, without losing the other "x".
    model.setCellText(1, 0, "z", "finished");
    expect(seen(new SheetModel().setData(model.getData()), "A2:A4")).toEqual(["z", "x"]);
  });

  test("a merge and a link go with their row", () => {
    const model = filtered(["b", "a"]).setData({
      merges: ["C2:D2"],
      hyperlinks: { "1_0": { link: "to b" } },
    });
    // Merges and links are stored by stored row. Row "b" is stored at index 1 and shown at index 2
    // after the sort, so both are looked up there.
    sortFilterChange(model, { ci: 0, order: "asc", values: undefined });
    expect([String(model.areaAt(2, 3)), model.getHyperlink(2, 0)?.link]).toEqual(["C3:D3", "to b"]);
  });

  test("the view jumps to the header, not beneath the frozen rows", () => {
    const model = filtered(["b", "a"]).setData({ freeze: "A2" });
    model.viewport.scrollTo({ y: 900 });
    sortFilterChange(model, { ci: 0, order: "asc", values: undefined });
    expect(model.layout.rows.visibleIn(model.layout.rows.scrolled)[0]).toBe(1);
  });
});

describe("positions", () => {
  test.each([
    ["A1", {}, {}, [61, 26], { ri: 0, ci: 0, left: 60, top: 25 }],
    ["a row header", {}, {}, [59, 26], { ri: 0, ci: -1 }],
    ["a column header", {}, {}, [61, 24], { ri: -1, ci: 0 }],
    ["a column partly scrolled away", {}, { x: 80 }, [70, 40], { ci: 0, left: -20 }],
    ["a merge", { merges: ["A3:B4"] }, { y: 50 }, [200, 60], { ri: 2, ci: 0, top: 25, height: 50 }],
    ["a frozen cell", { freeze: "B2" }, { x: 300, y: 500 }, [159, 49], { ri: 0, ci: 0 }],
    ["the cell beside it", { freeze: "B2" }, { x: 300, y: 500 }, [160, 50], { ri: 21, ci: 4 }],
    ["the end", {}, { x: 1e6, y: 1e6 }, [499, 299], { ri: 99, ci: 25, left: 400, top: 275 }],
  ] as const)("a point on %s", (_, record, scroll, [x, y], expected) => {
    // The expected numbers follow from columns of 100, rows of 25, headers 60 wide and 25 high,
    // and a view of 500 by 300. Beside the frozen cell, x = 160 less the header plus the scroll of
    // 300 gives offset 400, which is column 4.
    const model = modelOf([], record);
    model.viewport.scrollTo(scroll);
    expect(model.layout.getCellRectByXY({ x, y })).toMatchObject(expected);
  });

  test("zooming keeps the corner cell, scales pictures, and stores sizes unscaled", () => {
    const model = modelOf([]);
    model.viewport.scrollTo({ x: 300, y: 1000 });
    // The zoom stops at 2, as the doubled picture below shows. 2.1 therefore changes nothing and
    // returns false.
    expect([model.viewport.setZoomScale(3), model.viewport.setZoomScale(2.1)]).toEqual([true, false]);
    expect(model.layout.getCellRectByXY({ x: 121, y: 51 })).toMatchObject({ ri: 40, ci: 3 });
    expect(model.layout.getImageDisplayRect({ col: 1.5, width: 100, height: 50 })).toEqual({
      left: 300,
      top: 0,
      width: 200,
      height: 100,
    });
    // The new size is given in zoomed pixels: 300 at zoom 2 is stored as 150.
    resizeLines(model, "column", 0, 300);
    expect(model.getData().cols?.[0]).toEqual({ width: 150 });
  });

  test("a wider column leaves the others as they are while a row is selected", () => {
    // The selection crosses all 26 columns but is not a selection of whole columns, so the resize
    // must not spread to them.
    const model = select(modelOf([]), "A3:Z3");
    resizeLines(model, "column", 1, 150);
    expect(model.getData().cols).toEqual({ len: 26, 1: { width: 150 } });
  });

  test("frozen columns make way for others in a narrow view", () => {
    const model = modelOf([], { freeze: "F1" });
    // Five frozen columns would need 500 of the 440 left for cells. At most two thirds, about 293,
    // may be frozen, so two columns stay and the rest scroll; otherwise column 25 could never be
    // reached.
    expect(model.layout.getCellRectByXY({ x: 499, y: 40 }).ci).toBe(4);
    model.viewport.scrollTo({ x: 1e6 });
    expect(model.layout.getCellRectByXY({ x: 499, y: 40 }).ci).toBe(25);
  });

  test("a selection takes in whole merges, and a step leaves a merge and passes hidden columns", () => {
    const model = modelOf([], { merges: ["B1:B3", "A3:A5"], cols: { len: 26, 2: { hide: true } } });
    // The range must grow repeatedly: A1:B1 takes in B1:B3, and the resulting A1:B3 then touches
    // A3:A5.
    selectRangeByEnd(model, 0, 1);
    expect(String(model.selector.range)).toBe("A1:B5");
    expect(stepFrom(select(model, "B1:B3"), { ri: 1, ci: 1 }, "right")).toEqual({ ri: 1, ci: 3 });
  });

  test("the block around a selection ends at empty rows and columns", () => {
    const model = modelOf([["a", "b", "", "x"], ["", "c"], ["d", "e"], [], ["y"]]);
    // The empty column C cuts off "x" and the empty row 4 cuts off "y". The single empty cell A2
    // does not end the block.
    expect(String(findParentSelectionRange(select(model, "A1")))).toBe("A1:B3");
    expect(findParentSelectionRange(select(model, "A1:B3"))).toBeUndefined();
  });
});

describe("rules", () => {
  test.each<[Partial<Validator>, string, string | undefined]>([
    [{ required: true }, " ", "A value is required"],
    [{ value: "yes, no" }, "no", undefined],
    [{ value: "yes,no" }, "n", "The value is not in the list"],
    [{ type: "number", operator: "be", value: ["9", "100"] }, "10", undefined],
    [
      { type: "number", operator: "nbe", value: ["9", "100"] },
      "9",
      "The value must not be between 9 and 100",
    ],
    [{ type: "number" }, "1x", "The value does not match its rule"],
    [
      { type: "date", operator: "lt", value: "2026-03-01" },
      "2026/3/1",
      "The value must be less than 2026-03-01",
    ],
    [{ type: "date" }, "2026-02-30", "The value does not match its rule"],
    [{ type: "phone" }, "+86 (574) 8765-4321", undefined],
    [{ type: "email" }, "a@b", "The value does not match its rule"],
  ])("%j with %j", (rule, text, message) => {
    // An undefined message means that the text passes. The cases pin down that list entries are
    // trimmed and matched whole, that 10 lies between 9 and 100 because numbers are not compared
    // as text, and that the bounds belong to the range.
    expect(validationError({ type: "list", required: false, value: "", ...rule }, text)).toBe(message);
  });

  test("a new validation takes its cells from the old one", () => {
    const model = modelOf([["1"], ["a"], ["3"]]);
    addValidation(model, {
      mode: "cell",
      range: range("A1:A3"),
      validator: { type: "number", required: false, value: "" },
    });
    expect(passesValidations(model)).toBe(false);
    // If the number rule still covered A2, "a" would go on failing. The old rule is therefore
    // split into A1 and A3.
    addValidation(model, {
      mode: "cell",
      range: range("A2"),
      validator: { type: "list", required: false, value: "a" },
    });
    expect(passesValidations(model)).toBe(true);
    expect(model.getData().validations?.map(({ refs }) => refs)).toEqual([["A1", "A3"], ["A2"]]);
  });

  test("under protection only cells marked editable take a text", () => {
    const model = modelOf([], {
      rows: { len: 1, 0: { cells: { 1: { editable: true } } } },
      sheetProtection: {},
    });
    // An empty protection object is enough to protect the sheet. The text for A1 is ignored
    // without an error.
    for (const ci of [0, 1]) model.setCellText(0, ci, "x", "finished");
    expect(seen(model, "A1:B1")).toEqual(["|x"]);
  });
});
