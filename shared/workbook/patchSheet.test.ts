import { expect, test } from "vitest";
import { type CellEdit, patchSheet } from "./patchSheet.ts";

const SHARED =
  '<row r="2"><c r="A2"><f t="shared" ref="A2:A4" si="0">B2*2</f><v>2</v></c></row>' +
  '<row r="3"><c r="A3"><f t="shared" si="0"/><v>4</v></c></row>' +
  '<row r="4"><c r="A4" s="7"><f t="shared" si="0"/><v>6</v></c></row>';

const situations: [name: string, before: string, edits: CellEdit[], after: string][] = [
  [
    "cells and rows that are missing stand in their order",
    '<row r="2" spans="2:2"><c r="B2"><v>1</v></c></row><row r="5" ht="20"/>',
    [
      { row: 4, column: 0, value: true },
      { row: 1, column: 2, value: "c" },
      { row: 1, column: 0, value: 1.5 },
      { row: 2, column: 27, formula: "A1&B1", value: "<1>" },
      { row: 6, column: 0, value: 7 },
    ],
    '<row r="2" spans="2:2"><c r="A2"><v>1.5</v></c><c r="B2"><v>1</v></c>' +
      '<c r="C2" t="inlineStr"><is><t xml:space="preserve">c</t></is></c></row>' +
      '<row r="3"><c r="AB3" t="str"><f>A1&#38;B1</f><v>&#60;1&#62;</v></c></row>' +
      '<row r="5" ht="20"><c r="A5" t="b"><v>1</v></c></row><row r="7"><c r="A7"><v>7</v></c></row>',
  ],
  [
    "a cleared cell keeps its format, and rows without addresses keep their places",
    '<row><c><v>1</v></c><c s="3"><v>2</v></c></row><row><c t="s"><v>0</v></c></row>',
    [
      { row: 0, column: 1 },
      { row: 1, column: 0 },
    ],
    '<row><c><v>1</v></c><c r="B1" s="3"/></row><row></row>',
  ],
  [
    "a new cell looks like its row, else like its column",
    '<row r="1" s="5" customFormat="1"><c r="A1"/></row>',
    [
      { row: 0, column: 3, value: 1 },
      { row: 1, column: 3, value: 2, numberFormat: "0%" },
    ],
    '<row r="1" s="5" customFormat="1"><c r="A1"/><c r="D1" s="5"><v>1</v></c></row>' +
      '<row r="2"><c r="D2" s="94"><v>2</v></c></row>',
  ],
  [
    "those who shared a formula get their own when its first cell changes",
    SHARED,
    [
      { row: 1, column: 0, value: 9 },
      { row: 2, column: 0, keepsFormula: true, value: 5 },
    ],
    '<row r="2"><c r="A2"><v>9</v></c></row><row r="3"><c r="A3"><f>B3*2</f><v>5</v></c></row>' +
      '<row r="4"><c r="A4" s="7"><f>B4*2</f><v>6</v></c></row>',
  ],
  [
    "a new result alone leaves the formula as it is written",
    SHARED,
    [
      { row: 1, column: 0, keepsFormula: true, value: 8 },
      { row: 3, column: 0, keepsFormula: true },
    ],
    SHARED.replace("<v>2</v>", "<v>8</v>").replace("<v>6</v>", ""),
  ],
  [
    "a first result stands behind the formula, however that is written",
    '<row r="2"><c r="A2"><f t="shared" si="0"/></c><c r="B2"><f><![CDATA[A1<>""]]></f></c></row>',
    [
      { row: 1, column: 0, keepsFormula: true, value: 1 },
      { row: 1, column: 1, keepsFormula: true, value: true },
    ],
    '<row r="2"><c r="A2"><f t="shared" si="0"/><v>1</v></c>' +
      '<c r="B2" t="b"><f><![CDATA[A1<>""]]></f><v>1</v></c></row>',
  ],
  [
    "signs that XML has no room for survive",
    "<row/>",
    [{ row: 0, column: 0, value: "a\u000bb _x000D_ c" }],
    '<row><c r="A1" t="inlineStr"><is><t xml:space="preserve">a_x000B_b _x005F_x000D_ c</t></is></c></row>',
  ],
];

test.each(situations)("%s", (_, before, edits, after) => {
  const sheet = (rows: string) =>
    `<worksheet><dimension ref="A1"/><cols><col min="4" max="9" style="4"/></cols><sheetData>${rows}</sheetData></worksheet>`;
  // The number tells both: 4 becomes 94.
  const { text } = patchSheet(sheet(before), edits, (format) => 90 + format);
  expect(text.replace(/<dimension ref="[^"]*"/, '<dimension ref="A1"')).toBe(sheet(after));
});

test("a link goes from one cell of its area, and the last one with the list", () => {
  const sheet = (links: string) => `<worksheet><sheetData/>${links}<pageMargins/></worksheet>`;
  const links = '<hyperlink ref="B2:D4" r:id="rId1"/><hyperlink ref="F2" r:id="rId2"></hyperlink>';
  const drop = (text: string, ...cells: [row: number, column: number][]) => {
    const edits = cells.map(([row, column]) => ({ row, column, dropsLink: true }));
    return patchSheet(text, edits, (format) => format).text;
  };
  expect(drop(sheet(`<hyperlinks>${links}</hyperlinks>`), [2, 2], [1, 5])).toBe(
    sheet(
      `<hyperlinks>${["B2:D2", "B3", "D3", "B4:D4"].map((ref) => `<hyperlink ref="${ref}" r:id="rId1"/>`).join("")}</hyperlinks>`,
    ),
  );
  expect(drop(sheet('<hyperlinks><hyperlink ref="F2" r:id="rId2"/></hyperlinks>'), [1, 5])).toBe(sheet(""));
});

test("an empty sheet whose elements bear a prefix", () => {
  const before = '<?xml version="1.0"?>\r\n<x:worksheet><x:dimension ref="A1"/><x:sheetData/></x:worksheet>';
  const { text } = patchSheet(before, [{ row: 2, column: 1, value: 3 }], (format) => format);
  expect(text).toBe(
    '<?xml version="1.0"?>\r\n<x:worksheet><x:dimension ref="A1:B3"/><x:sheetData>' +
      '<x:row r="3"><x:c r="B3"><x:v>3</x:v></x:c></x:row></x:sheetData></x:worksheet>',
  );
});
