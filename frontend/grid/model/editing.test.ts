/*
 * Exercises the editing functions against a real `SheetModel`. A case builds a model from a small
 * table of texts, selects a range, lets one or more functions act, and reads the outcome back as
 * texts or as the record from `getData`. Many of the functions take their target from the model's
 * selection, so it has to be set before the call. The last test chains random edits, checks the
 * merges after each, and then walks the undo history back and forth.
 */
import { describe, expect, test } from "vitest";
import { modelOf, range, seen, select } from "../../../e2e/grid/support/models.ts";
import { quotation } from "../../../e2e/grid/support/sheets.ts";
import { CellRange } from "../cells/CellRange.ts";
import type { GridSheetData } from "../sheetRecord.ts";
import { setSelectedHyperlink } from "./annotations.ts";
import { formatClipboard } from "./copy.ts";
import { isFilterHeader, sortFilterChange, toggleAutofilter } from "./filtering.ts";
import {
  type BorderChoice,
  deleteCell,
  merge,
  setSelectedStyle,
  setStyleBorders,
  unmerge,
  writeTotals,
} from "./formatting.ts";
import { autofill, type PasteKind, paste, pasteFromText, pasteTable } from "./paste.ts";
import { SheetModel } from "./SheetModel.ts";
import { mendSelection, selectRange } from "./selection.ts";
import { deleteLines, insertLines, moveLines, resizeLines, setFreeze } from "./structure.ts";
import { formatTsvRows, parseTsvRows } from "./tsv.ts";

/**
 * Fills the model's clipboard directly and pastes at the selection `to`. Returns the result of
 * `paste`, which is false where merged cells refuse it.
 */
function copyTo(
  model: SheetModel,
  from: string,
  to: string,
  what: PasteKind = "all",
  kind: "copy" | "cut" = "copy",
) {
  model.clipboard = { range: range(from), kind };
  return paste(select(model, to), what);
}

describe("formatting", () => {
  test("a font flag keeps the rest of the font, and equal styles are kept once", () => {
    const model = modelOf([[["a", 0]]], { styles: [{ font: { name: "Georgia" } }] });
    setSelectedStyle(select(model, "A1:B2"), { font: { bold: true } });
    expect(model.getCellStyle(0, 0)).toEqual({ font: { name: "Georgia", bold: true } });
    // A1 combines Georgia with bold, while the other three cells share one style that is only
    // bold. With the loaded style 0 this makes 3 styles, and B2 refers to the last.
    expect([model.getCell(1, 1), model.getData().styles?.length]).toEqual([{ style: 2 }, 3]);
  });

  // The last column lists the border sides of A1, B1, A2 and B2, separated by bars. An inner line
  // is stored once, on the cell above it or to its left. A merged area carries its borders on its
  // first cell and has no inner lines.
  test.each<[BorderChoice["mode"], string, string[], string]>([
    ["inside", "A1:B2", [], "right bottom|bottom|right|"],
    ["outside", "A1:B2", [], "top left|top right|bottom left|right bottom"],
    ["outside", "A1:B2", ["A1:B2"], "top right bottom left|||"],
    ["horizontal", "A1:B2", ["A1:B2"], "|||"],
    ["bottom", "A1:B2", ["A1:A2"], "bottom|||bottom"],
  ])("%s borders on %s with the merges %j", (mode, ref, merges, expected) => {
    const model = select(modelOf([], { merges }), ref);
    setStyleBorders(model, { mode, style: "thin", color: "#000000" });
    const sides = [0, 1].flatMap((ri) =>
      [0, 1].map((ci) => Object.keys(model.getCellStyle(ri, ci)?.border ?? {}).join(" ")),
    );
    expect(sides.join("|")).toBe(expected);
  });

  test("totals go under the columns, or beside a single row", () => {
    const model = modelOf([]);
    writeTotals(select(model, "A1:B2"), "SUM");
    writeTotals(select(model, "A1:B1"), "MAX");
    expect(seen(model, "A1:C3")).toEqual(["||=MAX(A1:B1)", "||", "=SUM(A1:A2)|=SUM(B1:B2)|"]);

    // Sorted, the sheet shows 4, 3, 2, 1 from the stored rows 4, 2, 5, 3. The first two rows shown
    // are therefore A4 and A2, which a formula can only name one by one. All four together are the
    // unbroken A2:A5.
    const largestFirst = { autofilter: { ref: "A1:A5", sort: { ci: 0, order: "desc" } } } as const;
    const sorted = modelOf([["size"], ["3"], ["1"], ["4"], ["2"], [""]], largestFirst);
    writeTotals(select(sorted, "A2:A3"), "SUM");
    writeTotals(select(sorted, "A2:A5"), "MAX");
    expect(seen(sorted, "A2:A6")).toEqual(["4", "3", "=SUM(A2,A4)", "1", "=MAX(A2:A5)"]);
  });

  test("merging joins the texts and swallows the merges inside; clearing the format undoes the merge", () => {
    // The texts are trimmed and joined with spaces, and empty cells add nothing: " a ", "", "b"
    // and "c" become "a b c".
    const model = modelOf([[" a ", "", "b"], ["c"]], { merges: ["A1:B1"] });
    merge(select(model, "A1:C2"));
    expect([seen(model, "A1:C2"), model.getData().merges]).toEqual([["a b c||", "||"], ["A1:C2"]]);
    deleteCell(model, "format");
    expect([model.getCell(0, 0), model.getData().merges]).toEqual([{ text: "a b c" }, []]);
  });
});

describe("rows and columns", () => {
  // Each kind of annotation sits where a shift of rows or columns shows. The link key `3_0` means
  // row index 3 and column 0, so A4. The key `odd` names no cell, and none of the expected results
  // contains it.
  const annotated = () =>
    modelOf([["head", "=SUM(A2:A4)"], ["1"], ["2"], ["3"], ["4"]], {
      cols: { len: 26, 0: { width: 70 } },
      merges: ["C2:D4"],
      hyperlinks: { "3_0": { link: "on 3" }, odd: { link: "nowhere" } },
      validations: [{ refs: ["A3:A4"], mode: "cell", type: "number", required: false, value: "" }],
      autofilter: { ref: "A1:A5", filters: [{ ci: 0, operator: "in", value: ["1", "2", "3", "4", ""] }] },
    });

  // The expected text lists the merges, link keys, validation ranges, filter range, filter column
  // and formula. The tearing move puts row 4 before row 2: the merge C2:D4 loses its row order and
  // is dropped, while the validation on A3:A4 splits into A2 and A4. After the column is deleted,
  // the four empty parts leave only their spaces.
  test.each<[string, (model: SheetModel) => void, string]>([
    [
      "an inserted row",
      (model) => insertLines(select(model, "A3"), "row"),
      "C2:D5 4_0 A4:A5 A1:A6 0 =SUM(A2:A5)",
    ],
    [
      "deleted rows",
      (model) => deleteLines(select(model, "A2:A3"), "row"),
      "C2:D2 1_0 A2 A1:A3 0 =SUM(A2:A2)",
    ],
    ["moved rows", (model) => moveLines(model, "row", [1, 3], 5), "C3:D5 4_0 A4:A5 A1:A5 0 =SUM(A3:A5)"],
    ["a move that tears", (model) => moveLines(model, "row", [3, 3], 1), " 1_0 A2,A4 A1:A5 0 =SUM(A2:A4)"],
    [
      "an inserted column",
      (model) => insertLines(select(model, "A1"), "column"),
      "D2:E4 3_1 B3:B4 B1:B5 1 =SUM(B2:B4)",
    ],
    [
      "a moved column",
      (model) => moveLines(model, "column", [0, 0], 4),
      "B2:C4 3_3 D3:D4 D1:D5 3 =SUM(D2:D4)",
    ],
    ["a deleted column", (model) => deleteLines(select(model, "A1"), "column"), "B2:C4     =SUM(#REF!)"],
  ])("merges, links, validations, the filter and formulas follow %s", (_, change, expected) => {
    const model = annotated();
    change(model);
    const { merges, hyperlinks, validations, autofilter, rows } = model.getData();
    const formula = Object.values(rows[0]?.cells ?? {}).find(({ text }) => text?.startsWith("="))?.text;
    const parts = [
      merges,
      Object.keys(hyperlinks ?? {}),
      validations?.[0]?.refs,
      autofilter?.ref,
      autofilter?.filters?.[0]?.ci,
      formula,
    ];
    expect(parts.join(" ")).toBe(expected);
  });

  test("a move onto its own place is no step", () => {
    const model = annotated();
    for (const gap of [1, 2, 3]) moveLines(model, "row", [1, 2], gap);
    expect(model.canUndo()).toBe(false);
  });
});

describe("in a filtered and sorted sheet", () => {
  // The row that is filtered out keeps its place while the others are sorted around it: the rows 2
  // to 6 are a, hidden, b, c, d. The selection A2:A4 thus spans three rows, of which only a and b
  // are seen.
  const filtered = () => {
    const model = modelOf(
      [
        ["name", "keep"],
        ["d", "y"],
        ["hidden", "n"],
        ["c", "y"],
        ["b", "y"],
        ["a", "y"],
      ],
      { autofilter: { ref: "A1:B6" } },
    );
    sortFilterChange(model, { ci: 1, order: undefined, values: ["y"] });
    sortFilterChange(model, { ci: 0, order: "asc", values: undefined });
    return select(model, "A2:A4");
  };

  // The expected texts are in stored order, where b and a are the last two rows. Pasting 1 and 2
  // onto a and b therefore reads as "2 1".
  test.each<[string, (model: SheetModel) => unknown, string]>([
    ["deleting", (model) => deleteLines(model, "row"), "d hidden c  "],
    ["clearing", (model) => deleteCell(model, "text"), "d hidden c  "],
    ["cutting", (model) => copyTo(model, "A2:A4", "D10", "all", "cut"), "d hidden c  "],
    ["pasting", (model) => pasteFromText(model, "1\n2"), "d hidden c 2 1"],
    ["merging", merge, "d hidden c b a"],
  ])("%s touches only the rows that are seen selected", (_, act, stored) => {
    const model = filtered();
    act(model);
    // Switching the filter off brings the stored order and the hidden row back into view.
    toggleAutofilter(model);
    expect(seen(model, "A2:A6").join(" ")).toBe(stored);
  });

  test("copying passes on only those rows, and the view is rebuilt after a deletion without a jump", () => {
    const model = filtered();
    expect(formatClipboard(model, model.selector.range).text).toBe("a\nb");
    model.viewport.scrollTo({ y: 200 });
    deleteLines(model, "row");
    expect([seen(model, "A2:A4"), model.layout.rows.scroll]).toEqual([["c", "d"], 200]);
  });
});

// A single cell takes the filled table around it, and a single row is extended down to the last
// filled row. A range that already has a row below its head stays as it is, and so does a lone
// empty cell.
test.each([
  ["B3", "A1:C4"],
  ["A2:B2", "A2:B4"],
  ["B2:B3", "B2:B3"],
  ["E9", "E9"],
])("a filter switched on at %s has rows to filter, where there are any: %s", (ref, expected) => {
  const table = [["Orders"], ["buyer", "country", "tons"], ["a", "DE", "2"], ["b", "FR", "5"]];
  const model = select(modelOf(table), ref);
  toggleAutofilter(model);
  expect(model.getData().autofilter?.ref).toBe(expected);
});

test("under a head of two rows, each column has its filter button, and the second row stays", () => {
  const table = [
    ["buyer", "2025", ""],
    ["", "tons", "USD"],
    ["b", "2", "9"],
    ["a", "5", "7"],
  ];
  const model = select(modelOf(table, { merges: ["A1:A2", "B1:C1"] }), "B3");
  toggleAutofilter(model);
  expect(model.getData().autofilter?.ref).toBe("A2:C4");
  // The filter's head is row 2. A1 has a button because its merged area A1:A2 reaches into that
  // row, while B1:C1 ends above it.
  const buttons = ["A1", "B1", "B2", "C2", "A3"].map((ref) => range(ref));
  expect(buttons.map(({ firstRow: ri, firstCol: ci }) => isFilterHeader(model, { ri, ci }))).toEqual([
    true,
    false,
    true,
    true,
    false,
  ]);
});

describe("the clipboard", () => {
  // Empty lines at the start and end are dropped, but one in the middle is a row with an empty
  // cell. A quote counts as a delimiter only at the start of a cell, so the inch marks are plain
  // text, and a quote left open runs to the end.
  test.each([
    ["a\tb\n", [["a", "b"]]],
    ["a\r\n\r\nb\t", [["a"], [""], ["b", ""]]],
    ["\r\na\n\n", [["a"]]],
    ["\n", []],
    ['"x\t""y""\nz"\t"open', [['x\t"y"\nz', "open"]]],
    [
      '1/2" pipe\t5\n3/4" pipe\t7',
      [
        ['1/2" pipe', "5"],
        ['3/4" pipe', "7"],
      ],
    ],
  ])("%j is read as %j, and written so that it is read again", (text, rows) => {
    expect(parseTsvRows(text)).toEqual(rows);
    expect(parseTsvRows(formatTsvRows(rows))).toEqual(rows);
  });

  test("a table is written with spans and styles, and no text or font name can leave its place", () => {
    // The font name loses its quote, colon and semicolon in the CSS, and its angle brackets are
    // then escaped for the attribute.
    const hostile = {
      font: { name: 'x"><img src=a>;background:url(//b)' },
      border: { top: ["medium", "#00ff00"] },
    } as const;
    const model = modelOf(
      [
        [["<b>\n&", 0], "", ["c", 1]],
        ["", "", "d"],
      ],
      {
        merges: ["A1:B2"],
        styles: [{ font: { bold: true }, bgcolor: "#ff0000" }, hostile],
      },
    );
    expect(formatClipboard(model, range("A1:C2")).html).toBe(
      '<!DOCTYPE html><html><head><meta charset="utf-8"></head><body><table><tr>' +
        '<td rowspan="2" colspan="2" style="font-weight:bold;background-color:#ff0000">&lt;b&gt;<br>&amp;</td>' +
        '<td style="font-family:x&gt;&lt;img src=a&gt;backgroundurl(//b);border-top:2px solid #00ff00">c</td>' +
        "</tr><tr><td>d</td></tr></table></body></html>",
    );
  });

  test("a copy repeats over the selection with its references shifted, and may overlap its source", () => {
    const model = modelOf([["1", "=A1*2"], ["2"]]);
    copyTo(model, "A1:B2", "A2:B5");
    // The two source rows fit twice into the four target rows. Row 3 still gets the old "2"
    // although row 2 has been overwritten, and `=A1*2` becomes `=A4*2` three rows down.
    expect(seen(model, "A1:B5")).toEqual(["1|=A1*2", "1|=A2*2", "2|", "1|=A4*2", "2|"]);
  });

  test("values and formats go apart; a cut takes its merge along once; merged cells refuse a paste", () => {
    const model = modelOf([[["=B9", 0]], [], ["old", "old"]], {
      styles: [{ strike: true }],
      merges: ["A1:B1"],
    });
    copyTo(model, "A1", "A3", "text");
    copyTo(model, "A1", "B3", "format");
    // Copied two rows down, `=B9` becomes `=B11`. The cut further below moves the same formula
    // unchanged and empties the clipboard.
    expect([model.getCell(2, 0), model.getCell(2, 1)]).toEqual([{ text: "=B11" }, { text: "old", style: 0 }]);
    expect(copyTo(model, "A3", "B1")).toBe(false);
    copyTo(model, "A1:B1", "C5", "all", "cut");
    expect([model.getCell(0, 0), model.getCell(4, 2), model.clipboard]).toEqual([
      undefined,
      { text: "=B9", style: 0, merge: [0, 1] },
      undefined,
    ]);
  });

  test("pasted text is one step, and makes room beyond the last row", () => {
    const model = select(modelOf([]), "Z100");
    // Two columns from Z need column 27, AA. Undo takes back this growth together with the texts.
    pasteFromText(model, "a\tb\nc");
    expect([seen(model, "Z100:AA101"), model.content.cols.len]).toEqual([["a|b", "c|"], 27]);
    model.undo();
    expect(model.getData()).toEqual(modelOf([]).getData());
  });

  // One number continues in steps of 1, two in steps of their difference. Leading zeros keep their
  // width, and 19 digits stay exact although they exceed what a JavaScript number can hold. In the
  // mixed pattern only the number counts on.
  test.each([
    [["5"], "3 4 5 6 7"],
    [["0.1", "0.3"], "-0.3 -0.1 0.1 0.3 0.5 0.7"],
    [["PO-009"], "PO-007 PO-008 PO-009 PO-010 PO-011"],
    [
      ["6222020200112233445"],
      "6222020200112233443 6222020200112233444 6222020200112233445 6222020200112233446 6222020200112233447",
    ],
    [["a", "1"], "a 0 a 1 a 2"],
    [["=B3+$B$3"], "=B1+$B$3 =B2+$B$3 =B3+$B$3 =B4+$B$3 =B5+$B$3"],
  ])("a fill continues %j upwards and downwards", (texts, expected) => {
    // Two empty rows come first, so that there is room to fill upwards. The source starts at A3,
    // and one text gives `last` = 3.
    const last = 2 + texts.length;
    const model = select(modelOf([[], [], ...texts.map((text) => [text])]), `A3:A${last}`);
    autofill(model, range("A1:A2"));
    autofill(model, range(`A${last + 1}:A${last + 2}`));
    expect(seen(model, `A1:A${last + 2}`).join(" ")).toBe(expected);
  });
});

/**
 * Merges appear twice in a record, as a list and as spans on their first cells, and both must name
 * the same areas. No two areas may overlap, and each must cover several cells and lie inside the
 * sheet.
 */
function expectMergesAgree({ rows, cols, merges = [] }: GridSheetData): void {
  const areas = merges.map(range);
  // The entries of `rows` include `len`, a number without `cells`, which adds no spans.
  const spans = Object.entries(rows).flatMap(([ri, row]) =>
    Object.entries(row.cells ?? {}).flatMap(([ci, cell]) => {
      const [down, across] = (cell as { merge?: [number, number] }).merge ?? [];
      return down === undefined ? [] : String(new CellRange(+ri, +ci, +ri + down, +ci + (across ?? 0)));
    }),
  );
  expect(spans.toSorted()).toEqual(merges.toSorted());
  expect(areas.filter((area) => areas.some((other) => other !== area && other.intersects(area)))).toEqual([]);
  expect(
    areas.filter((area) => !area.multiple() || area.lastRow >= rows.len || area.lastCol >= (cols?.len ?? 0)),
  ).toEqual([]);
}

test.each([1, 2, 3, 4, 5, 6])(
  "after a random run of edits (seed %i), undo gives every earlier record and redo the last",
  (seed) => {
    let state = seed * 7919;
    // A multiplicative generator, so a seed repeats the same run. The state never becomes 0,
    // because it starts above 0 and the modulus is prime.
    const below = (limit: number) => {
      state = (state * 48_271) % 2_147_483_647;
      return state % limit;
    };
    const anyRange = () => {
      const [ri, ci] = [below(14), below(8)];
      return new CellRange(ri, ci, ri + below(4), ci + below(3));
    };
    const either = <Choice>(...choices: Choice[]) => choices[below(choices.length)] as Choice;
    const loaded = quotation();
    const model = new SheetModel().setData(loaded);
    const dimension = () => either("row", "column") as "row" | "column";
    // The edits are functions, so their random arguments are drawn only when one is called.
    // `merge` stands here twice and is drawn twice as often as another edit.
    const edits = [
      () => model.setCellText(below(14), below(8), either("x", "7", "=A2+B3", ""), "finished"),
      () => setSelectedStyle(model, { font: { size: 8 + below(5) } }),
      () =>
        setStyleBorders(model, { mode: either("all", "outside", "none"), style: "thin", color: "#000000" }),
      () => merge(model),
      () => merge(model),
      () => unmerge(select(model, String(model.merges.list[0] ?? "A1"))),
      () => deleteCell(model, either("text", "format")),
      () => insertLines(model, dimension(), 1 + below(2)),
      () => deleteLines(model, dimension()),
      () => moveLines(model, dimension(), anyRange().span("row"), below(16)),
      () => resizeLines(model, dimension(), below(8), 30 + below(90)),
      () =>
        copyTo(model, String(anyRange()), String(anyRange()), either("all", "format"), either("copy", "cut")),
      () => autofill(model, model.selector.range.withSpan("row", [model.selector.range.lastRow + 1, 20])),
      () =>
        pasteTable(model, {
          rows: [
            [{ text: "t" }, "covered"],
            ["covered", "covered"],
          ],
          merges: [range("A1:B2")],
        }),
      () => toggleAutofilter(select(model, "A1:F14")),
      () =>
        sortFilterChange(model, {
          ci: below(4),
          order: either("asc", "desc"),
          values: either(undefined, ["", "x"]),
        }),
      () => setSelectedHyperlink(model, { link: `#Sheet1!A${1 + below(9)}` }),
      () => setFreeze(model, below(3), below(3)),
    ];
    // The records are cloned so that later edits cannot alter them. The first is the loaded state,
    // and each `change` adds one, while an edit without effect adds none and the loop goes on.
    const records = [structuredClone(model.getData())];
    model.change = () => records.push(structuredClone(model.getData()));
    while (records.length <= 100) {
      selectRange(model, anyRange());
      // `anyRange` considers neither merged areas nor how far deletions have shrunk the sheet, so
      // its range is mended before an edit uses it.
      mendSelection(model);
      either(...edits)();
      expectMergesAgree(model.getData());
    }
    // Undo and redo call `change`, too. If it still added records, the last one would no longer be
    // the state after the final edit.
    model.change = () => {};
    for (const record of records.slice(0, -1).reverse()) {
      model.undo();
      expect(model.getData()).toEqual(record);
    }
    while (model.canRedo()) model.redo();
    expect(model.getData()).toEqual(records.at(-1));
    // Neither loading nor editing may write into the record that was passed in.
    expect(loaded).toEqual(quotation());
  },
);
